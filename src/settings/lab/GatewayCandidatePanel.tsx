import { CircleAlert, CircleCheck } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { GatewayNode } from '../../gateway/GatewayPool';
import { Button, Tag, TextField } from '../../ui';
import { gatewayHostLabel } from './gatewayHostLabel';
import styles from './lab.module.css';
import type { GatewayTestResult } from './useMeshMetrics';

/** Latencies above this are not shown, because 9999 stands for a gateway that was never measured. */
const GATEWAY_LATENCY_SHOWN_AS_UNKNOWN_FROM_MS = 9_000;
const SHOWN_GATEWAY_SCORE_LOSS_PER_FAILURE = 30;

type Props = {
  activeGatewayUrl: string;
  candidates: readonly GatewayNode[];
  onSetPrimary(wsUrl: string): void;
  onAddGateway(typed: string): Promise<boolean>;
  isTesting: boolean;
  testResult: GatewayTestResult | null;
};

/** Lists the gateways that the app may use, and lets the user add one. */
export function GatewayCandidatePanel(props: Props) {
  const t = useT();
  const { activeGatewayUrl, candidates, onSetPrimary } = props;
  return (
    <>
      <div className={styles.head}>
        <h2>{t('lab.pool')}</h2>
        <Tag>{candidates.length} NODES</Tag>
      </div>
      <ul className={styles.nodes}>
        {candidates.map((node) => (
          <Node
            key={node.wsUrl}
            node={node}
            onSetPrimary={node.wsUrl === activeGatewayUrl ? undefined : () => onSetPrimary(node.wsUrl)}
          />
        ))}
      </ul>
      <p className={styles.hint}>{t('lab.setPrimaryHint')}</p>
      <AddGateway {...props} />
    </>
  );
}

/** One gateway of the list. Without `onSetPrimary`, it is the active gateway and has no button to choose it. */
function Node({ node, onSetPrimary }: { node: GatewayNode; onSetPrimary?(): void }) {
  const t = useT();
  const { wsUrl, isAlive, latencyMs, consecutiveFails } = node;
  const ms = latencyMs > 0 && latencyMs < GATEWAY_LATENCY_SHOWN_AS_UNKNOWN_FROM_MS ? `${latencyMs}ms` : '--';
  return (
    <li data-active={onSetPrimary ? undefined : ''}>
      <span className={styles.dot} data-alive={isAlive} role="img" aria-label={t(isAlive ? 'lab.alive' : 'lab.dead')} />
      <div>
        <strong>{gatewayHostLabel(wsUrl)}</strong> {!onSetPrimary && <Tag tone="accent">ACTIVE</Tag>}
        <p>
          <span>
            {t('lab.score', { n: Math.max(0, 100 - SHOWN_GATEWAY_SCORE_LOSS_PER_FAILURE * consecutiveFails) })}
          </span>
          <span>{t('lab.latency', { ms })}</span>
          {consecutiveFails > 0 && <span data-tone="danger">{t('lab.fails', { n: consecutiveFails })}</span>}
        </p>
      </div>
      {onSetPrimary && (
        <Button small onClick={onSetPrimary}>
          {t('lab.setPrimary')}
        </Button>
      )}
    </li>
  );
}

function AddGateway({ onAddGateway, isTesting, testResult }: Props) {
  const t = useT();
  const [typed, setTyped] = useState('');
  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!typed.trim() || isTesting) return;
    if (await onAddGateway(typed.trim())) setTyped('');
  }
  const Icon = testResult?.ok ? CircleCheck : CircleAlert;
  return (
    <form className={styles.form} noValidate onSubmit={(event) => void submit(event)}>
      <TextField
        label={t('lab.own')}
        type="url"
        inputMode="url"
        autoComplete="off"
        spellCheck={false}
        placeholder="https://gateway.example.com"
        // While the gateway is being tested, the field is read-only. It is not disabled, because a disabled field would lose the keyboard
        // focus.
        readOnly={isTesting}
        value={typed}
        onChange={setTyped}
      />
      <Button submit variant="primary" disabled={!typed.trim()} busy={isTesting && t('lab.probing')}>
        {t('lab.add')}
      </Button>
      <p role="status" className={styles.result} data-ok={testResult?.ok}>
        {testResult && (
          <>
            <Icon size={18} aria-hidden="true" />
            <span>{testResult.message}</span>
          </>
        )}
      </p>
    </form>
  );
}
