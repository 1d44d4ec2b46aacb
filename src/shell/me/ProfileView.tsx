import type { MeRows } from '../../foundation/features';
import { useT } from '../../foundation/LocaleProvider';
import { NotificationsSection } from '../../notifications/NotificationsSection';
import { PrivateGatewaySection } from '../../settings/PrivateGatewaySection';
import { StorageSection } from '../../settings/StorageSection';
import { Section } from '../../ui';
import { MyCardPanel } from '../friends/MyCardPanel';
import { TabScreen } from '../home/TabScreen';
import { NicknameRow, QuorIdRow } from './AccountRows';
import { AdvancedSection } from './AdvancedSection';
import { BlockedSection } from './BlockedSection';
import { DeveloperRows, VersionFooter } from './DeveloperRows';
import { FontSection, LanguageSection, PresenceSection, ThemeSection } from './PreferenceSections';
import { ProfileHero } from './ProfileHero';
import styles from './ProfileView.module.css';
import { SignOutRow } from './SignOutRow';

/** With what features bring along for the safety of the account: lock, recovery words, backups. */
export const profileView = (rows: MeRows) =>
  function ProfileView() {
    const t = useT();
    return (
      <TabScreen title={t('tabs.profile')} cards>
        <div className={styles.card}>
          <MyCardPanel head={<ProfileHero />} />
        </div>
        <Section>
          <NicknameRow />
          <QuorIdRow />
        </Section>
        <Section>
          <NotificationsSection />
          <ThemeSection />
          <FontSection />
          <PresenceSection />
          <LanguageSection />
        </Section>
        <Section>
          {Object.entries(rows).map(([name, Row]) => (
            <Row key={name} />
          ))}
        </Section>
        <Section>
          <PrivateGatewaySection />
          <BlockedSection />
          <StorageSection />
          <AdvancedSection />
        </Section>
        <Section>
          <SignOutRow />
        </Section>
        <DeveloperRows />
        <VersionFooter />
      </TabScreen>
    );
  };
