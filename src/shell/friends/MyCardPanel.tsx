/*
 * Draws the user's own card and offers ways to pass it on. The card data comes from useMyCard: the
 * code is what gets copied, while the invite link fills the QR image and is shared. Copying and
 * sharing both end in one helper, which notes what reached the clipboard, and the two buttons read
 * that note to show a check mark.
 */
import { Check, Copy, QrCode, Share2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { copyText } from '../../device/copyText';
import { Haptics } from '../../device/haptics';
import { shareLink } from '../../device/shareLink';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, IconButton, QrImage, useBriefly } from '../../ui';
import { MyAvatar } from './MyAvatar';
import styles from './MyCardPanel.module.css';
import { PersonHead } from './PersonHead';
import { useMyCard } from './useMyCard';

const COPIED_NOTICE_DURATION_MS = 2_000;

type Props = {
  /**
   * Opens the QR code from the start and leaves out the button that toggles it. The share button
   * then also gets a different label.
   */
  showsCode?: boolean;
  /** An element for the top of the card, in place of the user's picture, name and handle. */
  head?: ReactNode;
};

/** The card by which others can add the user: their handle, a link and a QR code. */
export function MyCardPanel({ showsCode = false, head }: Props) {
  const t = useT();
  const { toast } = useServices();
  const card = useMyCard();
  // The prop only sets the first value. Changing it after mounting neither opens nor closes the
  // code.
  const [isCodeOpen, setCodeOpen] = useState(showsCode);
  // Both buttons share this one value, so marking the link as copied takes the check mark off the
  // handle.
  const [copied, setCopied] = useBriefly<'id' | 'link'>(COPIED_NOTICE_DURATION_MS);

  // Expects a promise for what was copied, or null if nothing was. A rejection ends in a toast
  // here, which is why callers can drop the result with void.
  const mark = (action: Promise<'id' | 'link' | null>) => action.then(setCopied, () => toast(t('ui.copyFail')));

  function copy() {
    Haptics.light();
    void mark(copyText(card.code).then(() => 'id'));
  }

  function share() {
    Haptics.medium();
    const invitation = {
      title: t('addFriend.shareTitle'),
      text: t('addFriend.shareText', { code: card.quorId || card.code }),
      url: card.inviteUrl,
    };
    // Only a link that went to the clipboard earns the check mark. Any other outcome gives null.
    void mark(shareLink(invitation).then((how) => (how === 'copied' ? 'link' : null)));
  }

  return (
    <section className={styles.card}>
      {head ?? (
        <PersonHead
          name={card.name}
          did={card.did}
          picture={<MyAvatar size={48} />}
          quorId={card.quorId}
          action={
            <IconButton label={t(copied === 'id' ? 'addFriend.copied' : 'addFriend.copyQuorId')} onClick={copy}>
              {copied === 'id' ? <Check size={20} /> : <Copy size={20} />}
            </IconButton>
          }
        />
      )}
      {isCodeOpen && (
        <div className={styles.code}>
          <QrImage value={card.inviteUrl} label={t('addFriend.qrHint')} size={200} />
          <p>{t('addFriend.qrHint')}</p>
        </div>
      )}
      <div className={styles.actions}>
        {!showsCode && (
          <Button icon={<QrCode size={18} />} aria-expanded={isCodeOpen} onClick={() => setCodeOpen(!isCodeOpen)}>
            {t(isCodeOpen ? 'addFriend.hideQrBtn' : 'addFriend.showQrBtn')}
          </Button>
        )}
        <Button icon={copied === 'link' ? <Check size={18} /> : <Share2 size={18} />} onClick={share}>
          {t(copied === 'link' ? 'addFriend.linkCopied' : showsCode ? 'chats.shareLinkCta' : 'addFriend.systemShare')}
        </Button>
      </div>
      <p className={styles.hint}>{t('addFriend.mineHint')}</p>
    </section>
  );
}
