/** Settings that are fixed when the app is built, from `VITE_…` environment variables. */
const env: Partial<Record<string, string>> = import.meta.env ?? {};

export const buildSettings = {
  /**
   * The gateway that the phone app uses, as an https origin without a path. Without this setting, the app uses the page's own origin.
   * Attachments that are missing elsewhere are also requested from this gateway.
   */
  prodGatewayOrigin: (env.VITE_PROD_GATEWAY_ORIGIN ?? '').replace(/\/+$/, ''),
  /** Whether the phone app gets its pushes through Google's service. */
  enableFcm: env.VITE_ENABLE_FCM === 'true',
  /** The address of the Android package, unless the record of the newest version names another one. */
  updatePackageUrl: env.VITE_UPDATE_PACKAGE_URL ?? '',
  /** Cloud services that may answer the assistant's questions after the user has stored an API key for them. */
  deepseekOrigin: env.VITE_DEEPSEEK_ORIGIN || 'https://api.deepseek.com',
  deepseekModel: env.VITE_DEEPSEEK_MODEL || 'deepseek-flash',
  geminiOrigin: env.VITE_GEMINI_ORIGIN || 'https://generativelanguage.googleapis.com',
  geminiModel: env.VITE_GEMINI_MODEL || 'gemini-flash-latest',
  /**
   * A revoked API key of the assistant, in base64, and the beginning of other revoked keys. If the user has stored such a key, the app
   * deletes it.
   */
  retiredAssistantKey: env.VITE_RETIRED_ASSISTANT_KEY ?? '',
  retiredAssistantKeyPrefix: env.VITE_RETIRED_ASSISTANT_KEY_PREFIX ?? '',
} as const;
