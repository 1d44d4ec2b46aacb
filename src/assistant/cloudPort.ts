/** The functions through which the assistant uses cloud services. */
import type { Locale } from '../foundation/translate';

export type CloudService = 'deepseek' | 'gemini';

export type Cloud = {
  /**
   * Sends the question, without other messages, to the cloud service whose key is stored. Never rejects. Resolves to null if there is no
   * key or connection, or if the service refuses, is too slow or answers nothing. The question is then answered on the device.
   */
  ask(question: string, locale: Locale): Promise<{ service: CloudService; text: string } | null>;
};
