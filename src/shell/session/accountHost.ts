/** What the account's services need from the page: stores, the directory, questions to the user, and control of the session. */
import { replacementWarning } from '../../accounts/replacementWarning';
import { findStoredAccount } from '../../crypto/findStoredAccount';
import { kv } from '../../device/kv';
import type { App, Services } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { resolveHttpBase } from '../../foundation/origin';
import { translate } from '../../foundation/translate';
import { createAccountPort } from '../../messaging/contacts/accountPort';
import { dayDividerLabel } from '../../messaging/wording/timeLabels';
import type { AccountHost } from '../../vault/accountServices';
import { waitForQuietMoment } from '../actions/mayInterrupt';

export function createAccountHost({ store, services }: App): AccountHost {
  /**
   * True if the gateway's copy of the user's list of friends is damaged, and the user wants the app to keep trying to read it. The app asks
   * them again only after a reload.
   */
  let goesOnTrying = false;
  let hasToldTooMany = false;
  const offerContacts = async (title: string, text: string) => {
    await waitForQuietMoment(services);
    const labels = { confirmLabel: translate('gate.oldPeopleLook'), cancelLabel: translate('common.close') };
    if (await services.overlays.confirm({ title, text, ...labels })) services.threads.openTab('contacts');
  };
  return {
    port: createAccountPort({ store, services }),
    running() {
      const { session } = services;
      return session && { did: session.identity.did, exportPrivateKey: session.crypto.exportPrivateKey };
    },
    stopSession: () => services.sessionRunner.stop(),
    async restoreHistory(history) {
      const { scheduled } = history.account;
      if (scheduled) {
        const { takeOverScheduled } = await import('../../messaging/sending/scheduledMessages');
        await takeOverScheduled(scheduled, { kv, now: sharedNow });
      }
      // On a new device no session has run yet, so the services that restore the chats do not exist. Add them first.
      await services.sessionRunner.addServices();
      const { applyRestoredHistory } = await import('../../accounts/backup/applyRestoredHistory');
      return applyRestoredHistory({ store, services }, history);
    },
    async resetStores() {
      services.profileStore.clear();
      services.sessionRunner.forgetState();
      services.shownMedia.clear();
      // If the account is removed before its session has started, the services for media, the outbox and the chats do not exist yet, and
      // there is nothing in memory to clear.
      const { mediaCache, messageOutbox, historyStore }: Partial<Services> = services;
      mediaCache?.forget();
      await Promise.allSettled([messageOutbox?.clear(), historyStore?.clearAll()]);
    },
    onHeldOpen() {
      const { leaving } = store.get();
      store.set('leaving', 'held open');
      return () => store.set('leaving', leaving);
    },
    async findHandle(did) {
      const { quorIdService } = services;
      const known = quorIdService.lookupQuorIdByDid(did);
      if (known) return known;
      const listed = await quorIdService.handleOf(did).catch(() => {
        throw new ErrorForUser('gate.handleUnknown');
      });
      return listed?.quorId ?? quorIdService.deriveDefaultQuorId(did);
    },
    checkAvailability: (quorId, did) => services.quorIdService.checkAvailability(quorId, did),

    findKeys: () => findStoredAccount(resolveHttpBase()),

    mayReplace: async (here, arriving) =>
      services.overlays.confirm({
        title: here.quorId
          ? translate('gate.replaceTitle', { id: here.quorId, other: arriving })
          : translate('gate.replaceUnnamedTitle', { other: arriving }),
        text: await replacementWarning(here, services),
        confirmLabel: translate('gate.replaceConfirm', { id: arriving }),
        danger: true,
      }),

    isInUse: () => services.otherDevice.mayActForAccount(),

    tellOldPeople(madeAt) {
      // The app tells the user from which day this copy of their list of friends is. If the device's clock is behind, that day would be in
      // the future, so use the gateway's time if that is later.
      const date = madeAt ? dayDividerLabel(madeAt, Math.max(Date.now(), sharedNow())) : translate('gate.longAgo');
      void offerContacts(translate('gate.oldPeople', { date }), translate('gate.oldPeopleText'));
    },

    tellTooManyPeople() {
      if (hasToldTooMany) return;
      hasToldTooMany = true;
      void offerContacts(translate('gate.tooManyPeople'), translate('gate.tooManyPeopleText'));
    },

    async mayGiveUpPeople() {
      goesOnTrying ||= !(await services.overlays.confirm({
        title: translate('gate.closedPeople'),
        text: translate('gate.closedPeopleText'),
        confirmLabel: translate('gate.closedPeopleGiveUp'),
        cancelLabel: translate('gate.closedPeopleTry'),
        danger: true,
      }));
      return !goesOnTrying;
    },
  };
}
