/** Settings that are fixed when the app is built, from `VITE_…` environment variables. */
const env: Partial<Record<string, string>> = import.meta.env ?? {};

export const buildSettings = {
  /**
   * The address of the gateway that the phone app uses, without a path. If this is empty, the app uses the address from which its page was
   * loaded. If an attachment cannot be loaded, the app also tries this gateway, unless the user has chosen one of their own.
   */
  prodGatewayOrigin: (env.VITE_PROD_GATEWAY_ORIGIN ?? '').replace(/\/+$/, ''),
  /** Whether the Android app receives push notifications through Google's push service. */
  enableFcm: env.VITE_ENABLE_FCM === 'true',
  /** Where the Android app downloads its next version, if the gateway's description of that version does not contain an address. */
  updatePackageUrl: env.VITE_UPDATE_PACKAGE_URL ?? '',
  /** Cloud services that may answer the user's questions to the assistant, once the user has stored an API key for one of them. */
  deepseekOrigin: env.VITE_DEEPSEEK_ORIGIN || 'https://api.deepseek.com',
  deepseekModel: env.VITE_DEEPSEEK_MODEL || 'deepseek-flash',
  geminiOrigin: env.VITE_GEMINI_ORIGIN || 'https://generativelanguage.googleapis.com',
  geminiModel: env.VITE_GEMINI_MODEL || 'gemini-flash-latest',
} as const;
