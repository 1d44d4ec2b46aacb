import { type DragEvent, useState } from 'react';
import { useApp, useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { Contact } from '../foundation/records';
import { conversationKind, readOnlyReasonOf } from '../messaging/conversationKind';

const MAX_FILES_PER_DRAG_AND_DROP = 5;

const bringsFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** Sends files that the user drags into the open conversation. */
export function useFileDrop(contact: Contact) {
  const { did } = contact;
  const t = useT();
  const { attachments } = useServices();
  /**
   * The number of nested elements under the dragged file. Each of them sends its own `dragenter` and `dragleave` events, so the file has
   * only left the conversation when this is zero.
   */
  const [depth, setDepth] = useState(0);
  const isOpen = useApp((state) => conversationKind(contact) !== 'assistant' && !readOnlyReasonOf(state, contact));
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
      const files = [...event.dataTransfer.files].filter(({ size }) => size > 0).slice(0, MAX_FILES_PER_DRAG_AND_DROP);
      const [first, second] = files;
      if (!first) return;
      const one = first.type.startsWith('image/') ? 'toast.sendingDropImage' : 'toast.sendingDropFile';
      void attachments.send(did, files, second ? t('toast.sendingFiles', { n: files.length }) : t(one));
    },
  };
  return { isOver: depth > 0, handlers };
}
