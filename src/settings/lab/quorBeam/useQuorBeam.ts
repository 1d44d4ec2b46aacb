/*
 * Feeds invented devices through the scanner into React state, and plays a transfer by handing a
 * receiver one chunk per timer tick. Each tick publishes the receiver's progress for the dialog.
 * Running timers are kept in a shared set, so that closing the dialog can stop them.
 */
import { useEffect, useRef, useState } from 'react';
import { Haptics } from '../../../device/haptics';
import { useApp } from '../../../foundation/app';
import {
  createQuorBeamMetadata,
  createQuorBeamReceiver,
  QUORBEAM_CHUNK_SIZE,
  type QuorBeamProgress,
} from './quorBeamReceiver';
import { createQuorBeamScanner, type QuorBeamInvitation, type QuorBeamPeer } from './quorBeamScanner';

/**
 * One chunk arrives per tick, so a file of 1,048,576 bytes, or 16 chunks, takes about two seconds.
 */
export const QUORBEAM_TICK_MS = 120;

/** Invented devices for the demonstration. No real ones are searched for. */
const DEMO_NEARBY_DEVICES = [
  { did: 'did:quor:mesh_node_alpha7', name: 'Mira (MacBook Pro)', rssi: -48, isReady: true },
  { did: 'did:quor:mesh_node_beta9', name: 'Jonas (Pixel 9)', rssi: -62, isReady: true },
];
/** This demonstration sends empty chunks, because it never reads the content of the file. */
const EMPTY_FILE_CHUNK_FOR_DEMO = new Uint8Array(QUORBEAM_CHUNK_SIZE);

/** Simulates a file transfer while its dialog is open. */
export function useQuorBeam() {
  const myDid = useApp((state) => state.myIdentity?.did ?? 'did:quor:local-node');
  const [peers, setPeers] = useState<readonly QuorBeamPeer[]>([]);
  const [invitation, setInvitation] = useState<QuorBeamInvitation | null>(null);
  const [progress, setProgress] = useState<QuorBeamProgress | null>(null);
  const timers = useRef(new Set<ReturnType<typeof setInterval>>());

  useEffect(() => {
    const scanner = createQuorBeamScanner({ onPeersUpdated: setPeers, onInvitationReceived: setInvitation });
    const running = timers.current;
    // Must come before the devices are added, because the scanner ignores discoveries while it is
    // not scanning.
    scanner.startScan();
    DEMO_NEARBY_DEVICES.forEach(scanner.discoverPeer);
    return () => {
      scanner.stopScan();
      running.forEach(clearInterval);
      running.clear();
    };
  }, []);

  function startTransfer(file: File): void {
    Haptics.medium();
    const receiver = createQuorBeamReceiver(createQuorBeamMetadata(file, myDid));
    let next = 0;
    const timer = setInterval(() => {
      // Read before the chunk is handed over, so the timer ends one tick after the last chunk: two
      // chunks take three ticks.
      const isOver = next >= receiver.metadata.totalChunks;
      if (!isOver) receiver.handleIncomingChunk(next++, EMPTY_FILE_CHUNK_FOR_DEMO);
      setProgress(receiver.getProgress());
      if (!isOver) return;
      clearInterval(timer);
      timers.current.delete(timer);
      Haptics.trigger('success');
    }, QUORBEAM_TICK_MS);
    timers.current.add(timer);
  }

  return { peers, invitation, dropInvitation: () => setInvitation(null), progress, startTransfer };
}
