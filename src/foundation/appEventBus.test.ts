import { expect, test, vi } from 'vitest';
import { createAppEventBus } from './appEventBus';

test('each handler of an event is called once and in order, even if another handler throws an error', () => {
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
