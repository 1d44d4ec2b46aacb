import type { ChatMessage, CipherEnvelope } from '../../foundation/records';
import type { RelayEnvelope } from '../../gateway/wire';
import type { QueueJob } from './persistentQueue';

export type MessageOutboxEntry = QueueJob & {
  isGroup: boolean;
  /** As it travels: an envelope, or a control message. */
  text: string;
  /** Made once for a person; every further attempt sends the same. */
  encryptedEnvelope?: CipherEnvelope;
  /** The same of a text to a group. */
  fanout?: RelayEnvelope;
  /** How many sessions with its reader have begun since it waits: nobody can read what was encrypted before that. */
  sessions?: number;
  /** It had left before, and does so once more for a new session of its reader. */
  isAgain?: true;
  /** Written to the gateway at least once: somebody may have it. */
  handedOver?: true;
  /** When the gateway took it, where a full device has no room for the row that shows it. */
  takenAt?: number;
  /** Control traffic, which wakes nobody unless it is news, and has no status. */
  notify?: false;
  /** What it unsends or edits, as it was before. */
  former?: ChatMessage;
  /** The envelope of the text that it unsends, where nobody knows whether the gateway has that. */
  unanswered?: string;
  /** The gateway took it too late, unless it never got that text. So it goes once more, in the place of that envelope: the answer tells. */
  inPlaceOf?: { envelopeId: string; takenAt: number };
  /** Its readers refuse that, and it has yet to be undone here. */
  isTooLate?: true;
  /** Its writer has put it in other words, which nobody else needs to know. */
  editedAt?: number;
};
