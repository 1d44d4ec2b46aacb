/** Draws the account's QR code, for the screen or on a card that the user can save as a picture. */
import encodeQR from 'qr';
import { saveFile } from '../../foundation/saveFile';
import { translate } from '../../foundation/translate';

const QR_CODE_BORDER_SQUARES = 2;
/** The picture has at least this many pixels on each side. The screen shows it smaller. */
const MIN_RESOLUTION_OF_ACCOUNT_QR_CODE_PICTURE_PX = 320;

/** Draws a QR code as a data URL. Its squares have a whole number of pixels, because blurred ones are hard to scan. */
export function drawCode(text: string): string {
  const rows = encodeQR(text, 'raw', { ecc: 'low', border: QR_CODE_BORDER_SQUARES });
  const size = Math.ceil(MIN_RESOLUTION_OF_ACCOUNT_QR_CODE_PICTURE_PX / rows.length);
  const canvas = Object.assign(document.createElement('canvas'), {
    width: rows.length * size,
    height: rows.length * size,
  });
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('No canvas');
  pen.fillStyle = '#ffffff';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.fillStyle = '#000000';
  for (const [y, row] of rows.entries())
    for (const [x, isDark] of row.entries()) if (isDark) pen.fillRect(x * size, y * size, size, size);
  return canvas.toDataURL('image/png');
}

const [CARD_WIDTH_PX, CARD_HEIGHT_PX] = [640, 840];
const ACCOUNT_QR_CODE_CARD_FONT = 'system-ui, -apple-system, sans-serif';

function loadPicture(address: string): Promise<HTMLImageElement> {
  const picture = new Image();
  return new Promise((done, fail) => {
    picture.onload = () => done(picture);
    picture.onerror = fail;
    picture.src = address;
  });
}

async function drawPassCard(qrDataUrl: string, quorId: string): Promise<Blob | null> {
  const canvas = Object.assign(document.createElement('canvas'), { width: CARD_WIDTH_PX, height: CARD_HEIGHT_PX });
  const pen = canvas.getContext('2d');
  if (!pen) return null;
  const ground = pen.createLinearGradient(0, 0, CARD_WIDTH_PX, CARD_HEIGHT_PX);
  ground.addColorStop(0, '#0b1322');
  ground.addColorStop(1, '#111c30');
  pen.fillStyle = ground;
  pen.fillRect(0, 0, CARD_WIDTH_PX, CARD_HEIGHT_PX);
  pen.strokeStyle = 'rgba(56, 189, 248, 0.35)';
  pen.lineWidth = 4;
  pen.strokeRect(24, 24, 592, 792);

  pen.textAlign = 'center';
  const write = (text: string, y: number, colour: string, font: string) => {
    pen.fillStyle = colour;
    pen.font = `${font} ${ACCOUNT_QR_CODE_CARD_FONT}`;
    // A text that is wider than 560 px is compressed to that width.
    pen.fillText(text, CARD_WIDTH_PX / 2, y, 560);
  };
  write(translate('account.passCardTitle'), 100, '#ffffff', 'bold 30px');
  if (quorId) write(`@${quorId}`, 150, '#38bdf8', 'bold 26px');
  pen.fillStyle = '#ffffff';
  pen.fillRect(120, 190, 400, 400);
  pen.imageSmoothingEnabled = false;
  const code = await loadPicture(qrDataUrl);
  // Draw the QR code in its own size if that fits onto the card, because scaling would blur it.
  const side = code.width <= 380 ? code.width : 360;
  pen.drawImage(code, (CARD_WIDTH_PX - side) / 2, 390 - side / 2, side, side);
  write(translate('account.passCardUse'), 660, '#94a3b8', '20px');
  write(translate('account.passCardSafe'), 710, '#10b981', '18px');
  return new Promise((done) => canvas.toBlob(done, 'image/png'));
}

/** Saves a card with the account's QR code as a picture. Returns false if the user cancelled. */
export async function savePassCard(qrDataUrl: string, quorId: string): Promise<boolean> {
  const card = await drawPassCard(qrDataUrl, quorId);
  return card !== null && saveFile(`Halvex-PassCard-${quorId || 'account'}.png`, 'image/png', card);
}
