import { useT } from '../../foundation/LocaleProvider';
import { Tag } from '../../ui';
import styles from './lab.module.css';
import type { MeshMetricsSnapshot } from './useMeshMetrics';

const MAX_SHOWN_DID_LENGTH = 18;

type Props = Pick<
  MeshMetricsSnapshot,
  'directPeersCount' | 'lanPeers' | 'totalP2pTransfers' | 'savedGatewayBandwidthKb'
>;

/** Lists devices nearby, and estimates how much data went directly between devices. */
export function LanPeerPanel({ directPeersCount, lanPeers, totalP2pTransfers, savedGatewayBandwidthKb }: Props) {
  const t = useT();
  return (
    <>
      <div className={styles.head}>
        <h2>{t('lab.links')}</h2>
        <span>
          <Tag tone="accent">{directPeersCount} DIRECT</Tag> <Tag>ZERO RELAY</Tag>
        </span>
      </div>
      <dl className={styles.figures}>
        <div>
          <dt>{t('lab.packets')}</dt>
          <dd>{t('lab.packetsUnit', { n: totalP2pTransfers })}</dd>
        </div>
        <div>
          <dt>{t('lab.saved')}</dt>
          <dd>{(Math.round((savedGatewayBandwidthKb / 1_024) * 10) / 10).toFixed(1)} MB</dd>
        </div>
      </dl>
      <p className={styles.hint}>{t('lab.estimated')}</p>
      <div className={styles.head}>
        <h2>{t('lab.nearby', { n: lanPeers.length })}</h2>
      </div>
      {lanPeers.length ? (
        <ul className={styles.nodes}>
          {lanPeers.map(({ did, nickname }) => (
            <li key={did}>
              <div>
                <strong>{nickname || t('lab.someNode')}</strong>
                <p>{did.slice(0, MAX_SHOWN_DID_LENGTH)}...</p>
              </div>
              <Tag tone="success">{t('lab.linkReady')}</Tag>
            </li>
          ))}
        </ul>
      ) : (
        <>
          <p className={styles.centred}>{t('lab.scanning')}</p>
          <p className={styles.hint}>{t('lab.notScanning')}</p>
        </>
      )}
    </>
  );
}
