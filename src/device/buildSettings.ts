/** What is fixed when the app is built, from `VITE_…` variables of the build's environment. */
const env: Partial<Record<string, string>> = import.meta.env ?? {};

export const buildSettings = {
  /**
   * The gateway that the phone app uses, and where a missing attachment is looked for once more: an https origin without a
   * path. Empty: the page's own origin, and no second look elsewhere.
   */
  prodGatewayOrigin: (env.VITE_PROD_GATEWAY_ORIGIN ?? '').replace(/\/+$/, ''),
  /** Push through Google's service in the phone app. */
  enableFcm: env.VITE_ENABLE_FCM === 'true',
  /** Where the Android package is downloaded, unless the newest version names another address. */
  updatePackageUrl: env.VITE_UPDATE_PACKAGE_URL ?? '',
  /** The services that may answer the assistant's questions, once the user has stored a key of theirs. */
  deepseekOrigin: env.VITE_DEEPSEEK_ORIGIN || 'https://api.deepseek.com',
  deepseekModel: env.VITE_DEEPSEEK_MODEL || 'deepseek-flash',
  geminiOrigin: env.VITE_GEMINI_ORIGIN || 'https://generativelanguage.googleapis.com',
  geminiModel: env.VITE_GEMINI_MODEL || 'gemini-flash-latest',
  /** A key that was revoked, in base64, and how such keys begin. A stored one is deleted. */
  retiredAssistantKey: env.VITE_RETIRED_ASSISTANT_KEY ?? '',
  retiredAssistantKeyPrefix: env.VITE_RETIRED_ASSISTANT_KEY_PREFIX ?? '',
} as const;
