/**
 * Sends the user's location or the user's own contact card to the conversation in which the user pressed the button, even if they have
 * opened another one meanwhile.
 */
import type { App } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { displayNameForDid } from '../../messaging/contactList';
import { encodeCardBody, encodeLocationBody } from '../../protocol/structuredBody';

const GEOLOCATION_TOTAL_TIMEOUT_MS = 15_000;
const GEOLOCATION_ATTEMPT_TIMEOUT_MS = 6_000;

const locate = (options: PositionOptions) =>
  new Promise<GeolocationPosition>((done, fail) =>
    navigator.geolocation.getCurrentPosition(done, fail, { timeout: GEOLOCATION_ATTEMPT_TIMEOUT_MS, ...options }),
  );

const isRefusal = (error: unknown) => (error as GeolocationPositionError).code === 1;

/** Indoors, devices often cannot find their exact position, so the second attempt asks for a rough one. */
const findPosition = (): Promise<GeolocationPosition> =>
  locate({ enableHighAccuracy: true, maximumAge: 60_000 }).catch((error) => {
    if (isRefusal(error)) throw error;
    return locate({ maximumAge: 120_000 });
  });

/** Whether the app is already asking the device for its location. A second press of the button is then ignored. */
let isFinding = false;

export async function sendCurrentLocation({ store, services }: App, did: Did): Promise<void> {
  const { messageSender, overlays, toast } = services;
  if (!messageSender.mayAttach(did)) return;
  if (!navigator.geolocation) return messageSender.refuse(did, translate('sendErr.noGeo'));
  if (isFinding) return toast(translate('maps.stillFinding'));
  const title = translate('maps.ask', { name: displayNameForDid(store.get().contacts, did) });
  if (!(await overlays.confirm({ title, confirmLabel: translate('thread.send') })) || isFinding) return;
  isFinding = true;
  const finding = translate('maps.finding');
  toast(finding, GEOLOCATION_TOTAL_TIMEOUT_MS);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<null>((done) => {
    timer = setTimeout(done, GEOLOCATION_TOTAL_TIMEOUT_MS, null);
  });
  const found = await Promise.race([findPosition(), tooLate]).catch(() => null);
  clearTimeout(timer);
  isFinding = false;

  const coords = found?.coords;
  if (!coords || !Number.isFinite(coords.latitude + coords.longitude))
    return messageSender.refuse(did, translate('maps.findFail'));
  store.set('appToast', (shown) => (shown?.text === finding ? null : shown));
  const { latitude: lat, longitude: lon, accuracy: accuracyM } = coords;
  const label = translate('thread.currentLocation');
  await messageSender.share(did, encodeLocationBody({ lat, lon, accuracyM, label }));
}

export async function sendContactCard({ store, services }: App, did: Did): Promise<void> {
  const { myIdentity: me } = store.get();
  if (me) await services.messageSender.share(did, encodeCardBody(me));
}
