import { gatewayHostLabel } from './gatewayHostLabel';
import type { MeshMetricsSnapshot } from './useMeshMetrics';

export const NETWORK_DIAGRAM_WIDTH_PX = 340;
export const NETWORK_DIAGRAM_HEIGHT_PX = 320;
const NETWORK_DIAGRAM_CENTRE_PX = { x: NETWORK_DIAGRAM_WIDTH_PX / 2, y: NETWORK_DIAGRAM_HEIGHT_PX / 2 };
const NETWORK_DIAGRAM_RADIUS_PX = Math.min(NETWORK_DIAGRAM_CENTRE_PX.x, NETWORK_DIAGRAM_CENTRE_PX.y) - 20;
const FULL_CIRCLE_RADIANS = 2 * Math.PI;

type Spot = { x: number; y: number };
const spotAt = (angle: number, distance: number): Spot => ({
  x: NETWORK_DIAGRAM_CENTRE_PX.x + Math.cos(angle) * distance * NETWORK_DIAGRAM_RADIUS_PX,
  y: NETWORK_DIAGRAM_CENTRE_PX.y + Math.sin(angle) * distance * NETWORK_DIAGRAM_RADIUS_PX,
});

/** Draws this device in the middle, devices nearby around it, and gateways at the edge. */
export function drawRadar(canvas: HTMLCanvasElement, snapshot: MeshMetricsSnapshot, sweepAngle: number): void {
  const pen = canvas.getContext('2d');
  if (!pen) return;
  const scale = devicePixelRatio || 1;
  // Setting the size clears the canvas, so it is only done when the window has moved to a screen with another resolution.
  if (canvas.width !== Math.round(NETWORK_DIAGRAM_WIDTH_PX * scale)) {
    canvas.width = Math.round(NETWORK_DIAGRAM_WIDTH_PX * scale);
    canvas.height = Math.round(NETWORK_DIAGRAM_HEIGHT_PX * scale);
  }
  pen.setTransform(scale, 0, 0, scale, 0, 0);
  // The style sheet passes the colors of the theme by these CSS properties of the canvas.
  const { color: text, caretColor: accent, borderTopColor: line, backgroundColor: ground } = getComputedStyle(canvas);

  function dot({ x, y }: Spot, radius: number, color: string, glows: boolean) {
    pen!.save();
    if (glows) Object.assign(pen!, { shadowColor: color, shadowBlur: 10 });
    pen!.fillStyle = color;
    pen!.beginPath();
    pen!.arc(x, y, radius, 0, FULL_CIRCLE_RADIANS);
    pen!.fill();
    pen!.restore();
  }
  /** Writes the name of a device or gateway next to its dot, moved as far as needed to stay within the canvas. */
  function label(words: string, { x, y }: Spot, color: string) {
    pen!.font = '10px ui-monospace, monospace';
    pen!.fillStyle = color;
    const room = NETWORK_DIAGRAM_WIDTH_PX - 4 - pen!.measureText(words).width;
    pen!.fillText(words, Math.max(4, Math.min(x + 8, room)), x + 8 > room ? y + 16 : y + 3);
  }
  const path = (draw: () => void, width = 1) => {
    pen.beginPath();
    draw();
    pen.lineWidth = width;
    pen.stroke();
  };

  pen.fillStyle = ground;
  pen.fillRect(0, 0, NETWORK_DIAGRAM_WIDTH_PX, NETWORK_DIAGRAM_HEIGHT_PX);
  pen.strokeStyle = line;
  for (const part of [0.25, 0.5, 0.75, 1])
    path(
      () =>
        pen.arc(
          NETWORK_DIAGRAM_CENTRE_PX.x,
          NETWORK_DIAGRAM_CENTRE_PX.y,
          NETWORK_DIAGRAM_RADIUS_PX * part,
          0,
          FULL_CIRCLE_RADIANS,
        ),
      part === 1 ? 2 : 1,
    );
  for (const angle of [0, Math.PI / 2])
    path(() => {
      const [from, to] = [spotAt(angle, 1), spotAt(angle + Math.PI, 1)];
      pen.moveTo(from.x, from.y);
      pen.lineTo(to.x, to.y);
    });

  pen.save();
  pen.translate(NETWORK_DIAGRAM_CENTRE_PX.x, NETWORK_DIAGRAM_CENTRE_PX.y);
  pen.rotate(sweepAngle);
  const fade = pen.createRadialGradient(0, 0, 0, 0, 0, NETWORK_DIAGRAM_RADIUS_PX);
  fade.addColorStop(0, accent);
  fade.addColorStop(1, 'transparent');
  pen.fillStyle = fade;
  pen.globalAlpha = 0.3;
  pen.beginPath();
  pen.moveTo(0, 0);
  pen.arc(0, 0, NETWORK_DIAGRAM_RADIUS_PX, 0, Math.PI / 4);
  pen.fill();
  pen.globalAlpha = 1;
  pen.strokeStyle = accent;
  path(() => {
    pen.moveTo(0, 0);
    pen.lineTo(Math.cos(Math.PI / 4) * NETWORK_DIAGRAM_RADIUS_PX, Math.sin(Math.PI / 4) * NETWORK_DIAGRAM_RADIUS_PX);
  });
  pen.restore();

  dot(NETWORK_DIAGRAM_CENTRE_PX, 6, accent, true);
  const { lanPeers, gatewayCandidates, activeGatewayUrl } = snapshot;
  for (const [i, { nickname }] of lanPeers.entries()) {
    const spot = spotAt((i * FULL_CIRCLE_RADIANS) / lanPeers.length + 0.3, 0.4);
    dot(spot, 5, accent, true);
    label(nickname || 'LAN-Peer', spot, text);
  }
  for (const [i, { wsUrl }] of gatewayCandidates.entries()) {
    const spot = spotAt((i * FULL_CIRCLE_RADIANS) / gatewayCandidates.length + 0.8, 0.85);
    const isActive = wsUrl === activeGatewayUrl;
    if (isActive) {
      pen.save();
      pen.setLineDash([4, 4]);
      pen.strokeStyle = accent;
      path(() => {
        pen.moveTo(NETWORK_DIAGRAM_CENTRE_PX.x, NETWORK_DIAGRAM_CENTRE_PX.y);
        pen.lineTo(spot.x, spot.y);
      });
      pen.restore();
    }
    dot(spot, isActive ? 6 : 4, isActive ? accent : text, isActive);
    label(gatewayHostLabel(wsUrl), spot, isActive ? accent : text);
  }
}
