import type { ChatMessage } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { messageContent } from '../../protocol/messageContent';

/**
 * The names of the encryption algorithms that the app shows to the user: first those for messages between two people, then those for
 * messages in groups.
 */
const SHOWN_CIPHER_SUITE_OF_DIRECT_MESSAGES = 'X25519 + ML-KEM-768 · ChaCha20-Poly1305';
const SHOWN_CIPHER_SUITE_OF_GROUP_MESSAGES = 'Ed25519 · ChaCha20-Poly1305';

/** `suite` names the encryption algorithms. It is undefined if the message was not encrypted or could not be decrypted. */
export type MessageProtection = { key: TextKey; suite?: string };

/** How a message was encrypted, as far as this device knows. */
export function messageProtection(message: ChatMessage, isGroup = false): MessageProtection {
  const { control } = messageContent(message);
  if (control?.kind === 'decrypt_fail') return { key: 'cryptoInspector.unreadable' };
  if (control?.kind === 'legacy_plain') return { key: 'cryptoInspector.notEncrypted' };
  const suite = isGroup ? SHOWN_CIPHER_SUITE_OF_GROUP_MESSAGES : SHOWN_CIPHER_SUITE_OF_DIRECT_MESSAGES;
  if (!message.isSelf) return { key: 'cryptoInspector.decryptedHere', suite };
  const hasLeft = message.status !== 'sending' && message.status !== 'failed';
  return { key: hasLeft ? 'cryptoInspector.encryptedHere' : 'cryptoInspector.notSentYet', suite };
}
