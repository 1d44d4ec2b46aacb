/** Records all requests, writes and permissions of a page, and refuses those whose names begin with an entry of `refused`. */
type Gate = { asked: string[]; refused: string[]; said: string[]; alerts: string[] };
declare global {
  interface Window {
    gate: Gate;
  }
}

/** Lets the test refuse the app's requests, writes and permissions. Runs in each page before the app does. */
export function installRefusals(): void {
  const gate: Gate = { asked: [], refused: [], said: [], alerts: [] };
  window.gate = gate;
  function pass(name: string): boolean {
    if (!gate.asked.includes(name)) gate.asked.push(name);
    return !gate.refused.some((start) => name.startsWith(start));
  }
  const refuse = (why: 'QuotaExceededError' | 'NotAllowedError' | 'NotReadableError') => {
    throw new DOMException('Refused by the test', why);
  };

  const { fetch } = window;
  window.fetch = async (input, options) => {
    const url = new URL(input instanceof Request ? input.url : String(input), location.href);
    // Remove the random part of the request's path, because it differs each time.
    const pathname = url.pathname.replace(/\/it_\w+/, '/it_');
    const isFile = /\.\w+$/.test(pathname);
    if (isFile || pass(`gateway ${options?.method ?? 'GET'} ${pathname}`)) return fetch(input, options);
    return Response.json({ error: 'refused by the test' }, { status: 503 });
  };
  const { put } = IDBObjectStore.prototype;
  const full = new WeakSet<IDBTransaction>();
  /** Simulates a full disk: `put` does not throw, but the transaction is undone in the end. */
  IDBObjectStore.prototype.put = function (value, key) {
    const { transaction } = this;
    const request = put.call(this, value, key);
    if (pass(`disk ${String(key).split(':')[0]}`) || full.has(transaction)) return request;
    full.add(transaction);
    const error = new DOMException('Refused by the test', 'QuotaExceededError');
    Object.defineProperty(transaction, 'error', { value: error });
    queueMicrotask(() => transaction.abort());
    return request;
  };
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (key, value) {
    return pass(`settings ${key.split(':')[0]}`) ? setItem.call(this, key, value) : refuse('QuotaExceededError');
  };
  function guard<T extends object>(owner: T, name: keyof T & string, as: string) {
    const real = (owner[name] as (...args: unknown[]) => unknown).bind(owner);
    const guarded = async (...args: unknown[]) => (pass(as) ? real(...args) : refuse('NotAllowedError'));
    Object.defineProperty(owner, name, { value: guarded });
  }
  guard(navigator.clipboard, 'writeText', 'clipboard');

  const { mediaDevices } = navigator;
  const capture = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (wish) => {
    const name = wish?.video ? 'camera' : 'microphone';
    if (!pass(name)) refuse('NotAllowedError');
    return pass(`the ${name}, in use elsewhere`) ? capture(wish) : refuse('NotReadableError');
  };
  const captureScreen = mediaDevices.getDisplayMedia.bind(mediaDevices);
  mediaDevices.getDisplayMedia = async (wish) => {
    if (!pass('screen')) refuse('NotAllowedError');
    return pass('the screen, which cannot be read') ? captureScreen(wish) : refuse('NotReadableError');
  };

  const copy = document.execCommand.bind(document);
  document.execCommand = (...command) => pass('clipboard') && copy(...command);
  const locate = navigator.geolocation.getCurrentPosition.bind(navigator.geolocation);
  navigator.geolocation.getCurrentPosition = (done, failed, options) =>
    pass('place') ? locate(done, failed, options) : failed?.({ code: 1 } as GeolocationPositionError);

  /** For each kind of frame that a gateway can refuse, a function that damages the frame so that the gateway refuses it. */
  const spoilt: Record<string, (data: { [field: string]: unknown }) => object> = {
    Relay: ({ envelope }) => ({ envelope: { ...(envelope as object), type: 'none' } }),
    RelayFanout: ({ recipients, envelope }) => ({ recipients, envelope: { ...(envelope as object), type: 'none' } }),
    PublishBundle: () => ({ bundle: {} }),
    PutBlob: ({ data_b64 }) => ({ data_b64: `${data_b64}!` }),
    GroupCommit: (data) => ({ ...data, payload_hex: '00' }),
  };
  const silent = new WeakSet<WebSocket>();
  const { send } = WebSocket.prototype;
  WebSocket.prototype.send = function (frame) {
    if (silent.has(this)) return;
    const { action, data } = JSON.parse(String(frame));
    const name = [action, data?.envelope?.call_action].filter(Boolean).join(' ');
    if (spoilt[action] && !pass(`${name}, which the gateway refuses`))
      return send.call(this, JSON.stringify({ action, data: spoilt[action](data) }));
    const breaks = !pass(`${name}, with which the line breaks`);
    if (!breaks && pass(`${name}, with which the line falls silent`)) return send.call(this, frame);
    // Refuse nothing any more, so that the next connection works.
    gate.refused = [];
    if (breaks) return this.close();
    silent.add(this);
    this.onmessage = null;
  };

  // Record the notices on the screen, because some of them disappear within seconds.
  const listen = () => {
    for (const element of document.querySelectorAll('[role=alert], [role=status], button')) {
      const text = element.textContent || element.ariaLabel;
      if (!text) continue;
      if (!gate.said.includes(text)) gate.said.push(text);
      if (element.role === 'alert' && !gate.alerts.includes(text)) gate.alerts.push(text);
    }
  };
  new MutationObserver(listen).observe(document, { subtree: true, childList: true, characterData: true });
}
