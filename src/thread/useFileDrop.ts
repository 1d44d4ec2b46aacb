import { type DragEvent, useState } from 'react';
import { useApp, useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { closureOf, conversationKind } from '../messaging/conversationKind';

const MOST_FILES = 5;

const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** Files that are dropped on an open conversation go into it. */
export function useFileDrop(contact: Contact) {
  const { did } = contact;
  const t = useT();
  const { attachments } = useServices();
  /** Every element under the pointer tells of its coming and going. */
  const [depth, setDepth] = useState(0);
  const isOpen = useApp((state) => conversationKind(contact) !== 'assistant' && !closureOf(state, contact));
  if (!isOpen) return { isOver: false, handlers: {} };

  const follow = (step: 1 | -1) => (event: DragEvent) => {
    if (bringsFiles(event)) setDepth((old) => Math.max(0, old + step));
  };
  const handlers = {
    onDragEnter: follow(1),
    onDragLeave: follow(-1),
    onDragOver(event: DragEvent) {
      if (!bringsFiles(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
    },
    onDrop(event: DragEvent) {
      setDepth(0);
      if (!bringsFiles(event)) return;
      event.preventDefault();
      const files = [...event.dataTransfer.files].filter(({ size }) => size > 0).slice(0, MOST_FILES);
      const [first, second] = files;
      if (!first) return;
      const one = first.type.startsWith('image/') ? 'toast.sendingDropImage' : 'toast.sendingDropFile';
      void attachments.send(did, files, second ? t('toast.sendingFiles', { n: files.length }) : t(one));
    },
  };
  return { isOver: depth > 0, handlers };
}
