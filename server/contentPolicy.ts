/**
 * What the page and its workers may load and whom they may talk to. Any gateway may be chosen in the settings, so
 * connections go to every secure origin and, for a gateway on the same machine, to localhost.
 */
const sources: Record<string, string[]> = {
  'default-src': ["'self'"],
  // The crypto worker's curves are WebAssembly.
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

/** With what only a header may say: no other site shows the signed-in app in a frame of its own. */
export const headerPolicy = `${contentPolicy}; frame-ancestors 'self'`;
