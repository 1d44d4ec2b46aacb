import { expect, test, vi } from 'vitest';
import { createAppEventBus } from './appEventBus';

test('every handler hears an event once, in order, even after another one failed', () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const bus = createAppEventBus();
  const heard: string[] = [];
  const first = () => void heard.push('first');
  const stop = bus.on('device:revoked', first);
  bus.on('device:revoked', first);
  bus.on('device:revoked', () => {
    throw new Error('bug');
  });
  bus.on('device:revoked', ({ deviceId }) => void heard.push(deviceId));

  bus.emit('device:revoked', { did: 'did:quor:a', deviceId: 'phone' });
  stop();
  stop();
  bus.emit('device:revoked', { did: 'did:quor:a', deviceId: 'tablet' });
  expect(heard).toEqual(['first', 'phone', 'tablet']);
  expect(report).toHaveBeenCalledTimes(2);
  report.mockRestore();
});
