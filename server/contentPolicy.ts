/**
 * The content security policy: what the page and its workers may load, and to which servers they may connect. Users can choose any gateway
 * in the settings, so all secure origins are allowed and, for a gateway on the same machine, localhost.
 */
const sources: Record<string, string[]> = {
  'default-src': ["'self'"],
  // The crypto worker uses WebAssembly for its elliptic curves.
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

/** Adds the rule that other sites cannot show the signed-in app in a frame. Browsers accept this rule only in a header. */
export const headerPolicy = `${contentPolicy}; frame-ancestors 'self'`;
