import { X } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { Banner, FullScreenLayer, IconButton, PageHeader, PillTabs, useCloseLayer } from '../../ui';
import { GatewayCandidatePanel } from './GatewayCandidatePanel';
import { gatewayHostLabel } from './gatewayHostLabel';
import { LanPeerPanel } from './LanPeerPanel';
import styles from './lab.module.css';
import { MeshRadar } from './MeshRadar';
import { useMeshMetrics } from './useMeshMetrics';

type Tab = 'radar' | 'gateways' | 'peers';

/** Shows the gateways and devices that the app knows, as a radar and as lists. */
export function NetworkTopologyModal({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <FullScreenLayer label={t('lab.radarTitle')} onClose={onClose}>
      <Header />
      <Topology />
    </FullScreenLayer>
  );
}

function Header() {
  const t = useT();
  const close = useCloseLayer();
  const closeButton = (
    <IconButton label={t('common.close')} onClick={close}>
      <X size={22} />
    </IconButton>
  );
  return <PageHeader title={t('lab.radarTitle')} second="MESH TOPOLOGY VIEW" actions={closeButton} />;
}

function Topology() {
  const t = useT();
  const [tab, setTab] = useState<Tab>('radar');
  const { snapshot, testAndAddGateway, setPrimaryGateway, isTestingGateway, testResult } = useMeshMetrics();
  const { activeGatewayUrl, gatewayCandidates, lanPeers, isFollower } = snapshot;
  return (
    <div className={styles.topology}>
      <PillTabs
        label={t('lab.radarTitle')}
        tabs={[
          { id: 'radar', label: t('lab.radarTab') },
          { id: 'gateways', label: t('lab.poolTab', { n: gatewayCandidates.length }) },
          { id: 'peers', label: t('lab.peersTab', { n: lanPeers.length }) },
        ]}
        active={tab}
        onSelect={(next) => setTab(next)}
      />
      {isFollower && <Banner>{t('lab.otherTab')}</Banner>}
      {tab === 'radar' && (
        <>
          <MeshRadar snapshot={snapshot} />
          <p className={styles.centred}>
            {t('lab.mainGateway')}
            <strong>{activeGatewayUrl ? gatewayHostLabel(activeGatewayUrl) : t('lab.roaming')}</strong>
          </p>
        </>
      )}
      {tab === 'gateways' && (
        <GatewayCandidatePanel
          activeGatewayUrl={activeGatewayUrl}
          candidates={gatewayCandidates}
          onSetPrimary={setPrimaryGateway}
          onAddGateway={testAndAddGateway}
          isTesting={isTestingGateway}
          testResult={testResult}
        />
      )}
      {tab === 'peers' && <LanPeerPanel {...snapshot} />}
    </div>
  );
}
