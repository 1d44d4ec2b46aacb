/**
 * The content security policy: from where the page and its workers may load scripts and other files, and to which servers they may connect.
 * Users can choose any gateway in the settings, so connections to all https servers are allowed, and to localhost for a gateway on the same
 * machine.
 */
const sources: Record<string, string[]> = {
  'default-src': ["'self'"],
  // 'wasm-unsafe-eval' allows WebAssembly, which the crypto worker uses to calculate with elliptic curves.
  'script-src': ["'self'", "'wasm-unsafe-eval'"],
  'style-src': ["'self'", "'unsafe-inline'"],
  'font-src': ["'self'", 'data:'],
  'img-src': ["'self'", 'data:', 'blob:', 'https:'],
  'media-src': ["'self'", 'data:', 'blob:', 'mediastream:'],
  'connect-src': [
    "'self'",
    'wss:',
    'https:',
    'ws://localhost:*',
    'http://localhost:*',
    'ws://127.0.0.1:*',
    'http://127.0.0.1:*',
    'blob:',
    'data:',
  ],
  'object-src': ["'none'"],
  'base-uri': ["'self'"],
  'form-action': ["'self'"],
};

export const contentPolicy = Object.entries(sources)
  .map(([directive, allowed]) => `${directive} ${allowed.join(' ')}`)
  .join('; ');

/**
 * Adds the rule that no other site may show the app in an iframe, where it could trick the user into clicks. Browsers accept this rule only
 * in a header, and not in the page itself.
 */
export const headerPolicy = `${contentPolicy}; frame-ancestors 'self'`;
