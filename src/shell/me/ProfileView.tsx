import type { MePlace, MeRows } from '../../foundation/features';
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

/** Makes the Me tab with the rows that features add to it. */
export const profileView = (rows: readonly MeRows[]) => {
  const rowsAt = (place: MePlace) =>
    rows.flatMap((row) => Object.entries(row[place] ?? {})).map(([name, Row]) => <Row key={name} />);

  return function ProfileView() {
    const t = useT();
    return (
      <TabScreen title={t('tabs.profile')} cards>
        <div className={styles.card}>
          <MyCardPanel head={<ProfileHero />} />
        </div>
        <Section>
          <NicknameRow />
          <QuorIdRow />
          {rowsAt('account')}
        </Section>
        <Section>
          <NotificationsSection>{rowsAt('notify')}</NotificationsSection>
          <ThemeSection />
          <FontSection />
          <PresenceSection />
          <LanguageSection />
        </Section>
        <Section>{rowsAt('security')}</Section>
        <Section>
          <PrivateGatewaySection />
          <BlockedSection />
          <StorageSection />
          <AdvancedSection>{rowsAt('advanced')}</AdvancedSection>
        </Section>
        <Section>
          <SignOutRow />
        </Section>
        <DeveloperRows>{rowsAt('developer')}</DeveloperRows>
        <VersionFooter />
      </TabScreen>
    );
  };
};
