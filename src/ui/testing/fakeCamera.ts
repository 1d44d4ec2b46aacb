import encodeQR from 'qr';

export function drawCode(text: string, { width, height, side }: { width: number; height: number; side: number }) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, width, height);
  if (!text) return canvas;
  const rows = encodeQR(text, 'raw', { ecc: text.length > 200 ? 'low' : 'medium', border: 4 });
  const size = side / rows.length;
  pen.setTransform(size, 0, 0, size, (width - side) / 2, (height - side) / 2);
  pen.fillStyle = 'black';
  for (const [y, row] of rows.entries()) for (const [x, dark] of row.entries()) if (dark) pen.fillRect(x, y, 1, 1);
  return canvas;
}

/**
 * Replaces the device's camera by a video of a QR code with this text. The camera only starts when `asked` resolves, as if the user had to
 * allow it first.
 */
export function showToCamera(text: string, { whiteOnBlack = false, asked = Promise.resolve() } = {}) {
  const canvas = drawCode(text, { width: 640, height: 480, side: 440 });
  const pen = canvas.getContext('2d')!;
  pen.resetTransform();
  pen.globalCompositeOperation = 'difference';
  pen.fillStyle = 'white';
  if (whiteOnBlack) pen.fillRect(0, 0, 640, 480);
  pen.globalCompositeOperation = 'source-over';
  const streams: MediaStream[] = [];
  navigator.mediaDevices.getUserMedia = async () => {
    await asked;
    const stream = canvas.captureStream();
    streams.push(stream);
    // The video only gets a new frame when something is drawn on the canvas, so draw one pixel again and again.
    const timer = setInterval(() => {
      pen.fillRect(0, 0, 1, 1);
      if (stream.getTracks().every((track) => track.readyState === 'ended')) clearInterval(timer);
    }, 50);
    return stream;
  };
  return {
    asks: () => streams.length,
    isWatching: () => streams.some((stream) => stream.getTracks().some((track) => track.readyState === 'live')),
  };
}
