/*
 * Makes large file transfers a feature of the app. The modules behind it are imported together
 * when the session services are requested, and a factory then builds the services from the app.
 * The start and lead hooks, incoming file packets and direct connection signals are all handed on
 * to those services, the last two with the sender's DID.
 */
import { StorageQuota } from '../../device/storageQuota';
import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import { addTexts } from '../../foundation/texts/catalogs';
import type { p2pFileTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    p2pFile: typeof p2pFileTexts;
  }
}

const IGNORE_DIRECT_CONNECTION_SIGNALS_OLDER_THAN_MS = 45_000;

/** Large files that go from device to device. Gateways may relay their chunks, but do not keep the files. */
export const files = {
  state: () => ({ fileTransfers: {}, offeredFiles: {} }),
  sessionServices: async () => {
    const [{ createFileLinks }, { getIceServers }, { createFileTransfers }, { P2pFileStore }, { fileWorker }, texts] =
      await Promise.all([
        import('./fileLinks'),
        import('../../gateway/iceServers'),
        import('./fileTransfers'),
        import('./fileStore'),
        import('./fileWorker'),
        import('./texts'),
      ]);
    // The texts are in the catalog before the factory is returned, so they are there by the time a
    // service can be created.
    addTexts({ p2pFile: texts.p2pFileTexts });
    return (app: App) => ({
      ...createFileLinks({ ...app, getIceServers }),
      fileTransfers: createFileTransfers({
        ...app,
        fileStore: P2pFileStore,
        worker: fileWorker,
        hasRoomFor: StorageQuota.hasRoomFor,
        now: sharedNow,
      }),
    });
  },
  life:
    async () =>
    ({ services }) => ({
      start: () => [services.fileTransfers.start()],
      lead: () => [services.fileTransfers.lead()],
    }),
  inbound: ({ services }) => ({
    filePacket: (text, { senderDid }) => services.fileTransfers.takeText(text, senderDid),
  }),
  controls: ({ services }) => ({
    p2p_direct: (signal, { senderDid, relayedAt }) => {
      // Ignore signals that waited while this device was offline, because an old signal would close the present direct connection.
      const isFresh = sharedNow() - relayedAt < IGNORE_DIRECT_CONNECTION_SIGNALS_OLDER_THAN_MS;
      // A signal relayed 44,999 ms ago still passes, while one of exactly 45,000 ms is dropped
      // without an answer.
      if (isFresh) services.p2pDirectMesh.handleSignal(senderDid, signal);
    },
  }),
} satisfies Feature;
