/** Where the user is, and who the user is. Both go to the conversation in which it was pressed. */
import type { App } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { displayNameForDid } from '../../messaging/contactList';
import { encodeCardBody, encodeLocationBody } from '../../protocol/structuredBody';

const PATIENCE_MS = 15_000;
const TRY_MS = 6_000;

const locate = (options: PositionOptions) =>
  new Promise<GeolocationPosition>((done, fail) =>
    navigator.geolocation.getCurrentPosition(done, fail, { timeout: TRY_MS, ...options }),
  );

const isRefusal = (error: unknown) => (error as GeolocationPositionError).code === 1;

/** Under a roof there is often no exact position, but a rough one. */
const findPosition = (): Promise<GeolocationPosition> =>
  locate({ enableHighAccuracy: true, maximumAge: 60_000 }).catch((error) => {
    if (isRefusal(error)) throw error;
    return locate({ maximumAge: 120_000 });
  });

/** The user has one place, whatever is asked for it. */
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
  toast(finding, PATIENCE_MS);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<null>((done) => {
    timer = setTimeout(done, PATIENCE_MS, null);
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
