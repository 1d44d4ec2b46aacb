import type { ChatMessage } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { messageContent } from '../../protocol/messageContent';

/** The algorithms of this version's sessions; no session is made with others. */
const PAIRWISE_SUITE = 'X25519 + ML-KEM-768 · ChaCha20-Poly1305';
const GROUP_SUITE = 'Ed25519 · ChaCha20-Poly1305';

/** `suite` is missing where nothing was encrypted, or decrypted. */
export type MessageProtection = { key: TextKey; suite?: string };

/** What is known of this one message, and nothing that is merely hoped. */
export function messageProtection(message: ChatMessage, isGroup = false): MessageProtection {
  const { control } = messageContent(message);
  if (control?.kind === 'decrypt_fail') return { key: 'cryptoInspector.unreadable' };
  if (control?.kind === 'legacy_plain') return { key: 'cryptoInspector.notEncrypted' };
  const suite = isGroup ? GROUP_SUITE : PAIRWISE_SUITE;
  if (!message.isSelf) return { key: 'cryptoInspector.decryptedHere', suite };
  const hasLeft = message.status !== 'sending' && message.status !== 'failed';
  return { key: hasLeft ? 'cryptoInspector.encryptedHere' : 'cryptoInspector.notSentYet', suite };
}
