/** What the assistant asks of the cloud service whose key the user has stored. */
import type { Locale } from '../foundation/translate';

export type CloudService = 'deepseek' | 'gemini';

export type Cloud = {
  /**
   * Sends this question and nothing else, to the one service whose key is stored. Null without a key or a network, and when the
   * service refuses, is late or says nothing: then the device answers by itself. Never fails.
   */
  ask(question: string, locale: Locale): Promise<{ service: CloudService; text: string } | null>;
};
