import { useEffect, useRef } from 'react';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { drawRadar, NETWORK_DIAGRAM_HEIGHT_PX, NETWORK_DIAGRAM_WIDTH_PX } from './drawRadar';
import styles from './lab.module.css';
import type { MeshMetricsSnapshot } from './useMeshMetrics';

const NETWORK_DIAGRAM_BEAM_ROTATION_RADIANS_PER_MS = 1.2 / 1_000;

/**
 * The animated picture of gateways and devices, which looks like a radar. It keeps turning when the data changes, and stops while it is
 * hidden or the user prefers reduced motion.
 */
export function MeshRadar({ snapshot }: { snapshot: MeshMetricsSnapshot }) {
  const t = useT();
  const { layers } = useServices().overlays;
  const canvas = useRef<HTMLCanvasElement>(null);
  const shown = useRef(snapshot);
  const redraw = useRef(() => {});

  useEffect(() => {
    shown.current = snapshot;
    redraw.current();
  }, [snapshot]);

  useEffect(() => {
    const ownDepth = layers.depth();
    const calm = matchMedia('(prefers-reduced-motion: reduce)');
    let frame = 0;
    let angle = 0;
    let lastAt = 0;
    const mayMove = () =>
      !calm.matches && !document.hidden && layers.depth() === ownDepth && layers.canClose() && canvas.current !== null;
    const draw = () => canvas.current && drawRadar(canvas.current, shown.current, angle);
    function step(now: number) {
      angle += (lastAt && now - lastAt) * NETWORK_DIAGRAM_BEAM_ROTATION_RADIANS_PER_MS;
      lastAt = now;
      draw();
      frame = mayMove() ? requestAnimationFrame(step) : 0;
    }
    function startIfVisible() {
      if (frame || !mayMove()) return;
      lastAt = 0;
      frame = requestAnimationFrame(step);
    }
    redraw.current = () => {
      if (!frame) draw();
    };
    draw();
    startIfVisible();
    calm.addEventListener('change', startIfVisible);
    document.addEventListener('visibilitychange', startIfVisible);
    const stop = layers.subscribe(startIfVisible);
    return () => {
      cancelAnimationFrame(frame);
      calm.removeEventListener('change', startIfVisible);
      document.removeEventListener('visibilitychange', startIfVisible);
      stop();
    };
  }, [layers]);

  const label = t('lab.radarLabel', { gateways: snapshot.gatewayCandidates.length, peers: snapshot.lanPeers.length });
  return (
    <div className={styles.radar}>
      <canvas
        ref={canvas}
        role="img"
        aria-label={label}
        style={{ width: NETWORK_DIAGRAM_WIDTH_PX, height: NETWORK_DIAGRAM_HEIGHT_PX }}
      />
      <span>MESH RADAR ACTIVE</span>
      <span>RANGE: LAN / INTERNET</span>
    </div>
  );
}
