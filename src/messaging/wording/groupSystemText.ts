/** Notices about changes of a group, as sentences for their reader. */
import { shorten } from '../../foundation/characters';
import { contactByDid } from '../../foundation/contactByDid';
import { isGroupDid, sameDid } from '../../foundation/did';
import {
  contactDisplayName,
  didFallbackName,
  groupDisplayName,
  memberDisplayName,
  strangerName,
} from '../../foundation/displayNames';
import { expireDurationLabel } from '../../foundation/expiry';
import type { ChatMessage, Contact, Did, Identity } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { getLocale, type TextParams, translate } from '../../foundation/translate';
import { type GroupPayload, parsePayload } from '../../protocol/groups/parseGroupPayload';

/** Who reads the notice, and in which conversation. */
export type Reader = {
  isGroup?: boolean;
  contacts: readonly Contact[];
  me?: Identity | null;
};

type Said = [key: TextKey, params?: TextParams] | undefined;
type By = { byDid: Did; byName: string };

/** The notice of an announcement shows only this many characters, because the whole announcement is shown above the chat. */
const MAX_ANNOUNCEMENT_PREVIEW_LENGTH = 120;

/**
 * How long a member is muted. Rounded to whole minutes, because it is counted from when the gateway accepted the change, which was a moment
 * after the user made it.
 */
const muteDuration = (expiresAt: number, from: number): string =>
  expiresAt === 0
    ? translate('groupSys.forGood')
    : expireDurationLabel(60 * Math.max(1, Math.round((expiresAt - from) / 60_000)));

/** The text of a notice about a group. Undefined if the message is no such notice. */
export function groupSystemText({ id, text, senderDid }: ChatMessage, { contacts, me }: Reader): string | undefined {
  const isMe = (did: Did) => sameDid(did, me?.did);
  /** The name under which the reader knows this person. Strangers are marked, so that their names do not look like those of friends. */
  function nameOf(did: Did, given = ''): string {
    const contact = contactByDid(contacts, did);
    if (contact) return contactDisplayName(contact);
    if (isMe(did)) return translate('groupSys.you');
    return given.trim() ? strangerName(memberDisplayName(given)) : didFallbackName(did);
  }
  const by = ({ byDid, byName }: By) => nameOf(byDid, byName);
  const byWhom = (actor: By, mine: TextKey, others: TextKey, params?: TextParams): Said =>
    isMe(actor.byDid) ? [mine, params] : [others, { ...params, by: by(actor) }];

  const joined = ({ memberDid, memberName }: { memberDid: Did; memberName: string }): Said =>
    isMe(memberDid) ? ['groupSys.youJoinedViaQr'] : ['groupSys.joinedViaQr', { name: nameOf(memberDid, memberName) }];

  function added({ added, addedNames, byLink, ...actor }: Extract<GroupPayload, { kind: 'group_add' }>): Said {
    const [first = ''] = added;
    // People who "added" themselves to the group have joined it by a link.
    if (added.length === 1 && sameDid(first, actor.byDid))
      return joined({ memberDid: first, memberName: addedNames[0] || actor.byName });
    if (added.length === 1 && isMe(first))
      return [byLink ? 'groupSys.letYouIn' : 'groupSys.inviteYou', { by: by(actor) }];
    const names = added.map((did, i) => nameOf(did, addedNames[i])).join(getLocale() === 'en' ? ', ' : '、');
    const whom = { names: names || translate('groupSys.newMembers') };
    return byLink
      ? byWhom(actor, 'groupSys.youLetIn', 'groupSys.letIn', whom)
      : byWhom(actor, 'groupSys.youInvite', 'groupSys.invite', whom);
  }

  function say(event: GroupPayload): Said {
    switch (event.kind) {
      case 'group_join':
        return joined(event);
      case 'group_add':
        return added(event);
      case 'group_leave':
        return isMe(event.leaverDid)
          ? ['groupSys.youLeft']
          : ['groupSys.leave', { name: nameOf(event.leaverDid, event.leaverName) }];
      case 'group_dissolve':
        return [isMe(event.byDid) ? 'groupSys.youDissolved' : 'groupSys.dissolved'];
      case 'group_created':
        return ['groupSys.created', { name: groupDisplayName(event.groupName), n: event.n }];
      case 'group_key_sync': {
        const { seq, term } = event;
        const termText =
          term === 'onchain' ? translate('groupSys.termOnchain') : translate('groupSys.termN', { n: term });
        return ['groupSys.syncedGroupKey', { name: groupDisplayName(event.groupName), seq, term: termText }];
      }
      case 'group_seq_fallback':
        return [event.long ? 'groupSys.seqFallbackLong' : 'groupSys.seqFallbackShort', { seq: event.seq }];
      case 'group_rename':
        return byWhom(event, 'groupSys.youRenamed', 'groupSys.rename', { name: groupDisplayName(event.name) });
      case 'group_avatar':
        return byWhom(event, 'groupSys.avatarSelf', 'groupSys.avatarPeer');
      case 'group_kick':
        return isMe(event.kickedDid)
          ? ['groupSys.kickYou', { by: by(event) }]
          : byWhom(event, 'groupSys.youKicked', 'groupSys.kickOther', {
              name: nameOf(event.kickedDid, event.kickedName),
            });
      case 'group_notice':
        return event.notice
          ? byWhom(event, 'groupSys.youUpdatedNotice', 'groupSys.peerUpdatedNotice', {
              notice: shorten(event.notice, MAX_ANNOUNCEMENT_PREVIEW_LENGTH),
            })
          : byWhom(event, 'groupSys.youClearedNotice', 'groupSys.peerClearedNotice');
      case 'group_transfer':
        return isMe(event.newOwnerDid)
          ? ['groupSys.transferredToYou', { by: by(event) }]
          : byWhom(event, 'groupSys.youTransferredTo', 'groupSys.transferred', {
              name: nameOf(event.newOwnerDid, event.newOwnerName),
            });
      case 'group_mute_all':
        return event.muteAll
          ? byWhom(event, 'groupSys.youEnabledMuteAll', 'groupSys.peerEnabledMuteAll')
          : byWhom(event, 'groupSys.youDisabledMuteAll', 'groupSys.peerDisabledMuteAll');
      case 'group_set_admins':
        return byWhom(event, 'groupSys.youSetAdmins', 'groupSys.setAdmins');
      case 'group_mute_member': {
        const { targetDid, targetName, expiresAt } = event;
        const isEnd = expiresAt < 0;
        const about = { name: nameOf(targetDid, targetName), duration: isEnd ? '' : muteDuration(expiresAt, id) };
        if (isMe(targetDid)) return [isEnd ? 'groupSys.unmutedYou' : 'groupSys.mutedYou', { ...about, by: by(event) }];
        return isEnd
          ? byWhom(event, 'groupSys.youUnmutedMember', 'groupSys.peerUnmutedMember', about)
          : byWhom(event, 'groupSys.youMutedMember', 'groupSys.peerMutedMember', about);
      }
      case 'group_invite':
        // If the invitation names the group itself as its sender, show the group's creator instead.
        return [
          'groupSys.inviteJoin',
          {
            who: nameOf(isGroupDid(senderDid) ? event.createdBy : senderDid),
            name: groupDisplayName(event.groupName),
          },
        ];
      case 'group_unsupported':
        return ['groupSys.protocolTooNew', { v: event.protocolVersion }];
      case 'group_sk_dist':
      case 'group_sk_request':
      case 'group_link':
      case 'group_missed':
      case 'plain':
        return undefined;
    }
  }

  const said = say(parsePayload(text));
  return said && translate(...said);
}
