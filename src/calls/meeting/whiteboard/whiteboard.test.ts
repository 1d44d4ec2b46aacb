/*
 * Connects three members' whiteboards in memory and checks that they agree on the strokes. What a
 * board sends goes through `say` as JSON text, is read by `readWhiteboardMessage` for each
 * connected receiver and then reaches that receiver's hub, so forged text takes the same path as
 * real drawing. Delivery is synchronous, so a test can look at the other boards right after a
 * call.
 */
import { expect, test } from 'vitest';
import type { Did, GroupId } from '../../../foundation/records';
import type { WhiteboardSync } from './WhiteboardSync';
import { createWhiteboardSyncHub } from './WhiteboardSyncHub';
import { readWhiteboardMessage, type WhiteboardPoint } from './whiteboardMessage';

const GROUP: GroupId = 'did:quor:group:d4d4d4d4d4d4d4d4';
const [ADA, BEN, CAL] = ['a', 'b', 'c'].map((digit) => `did:quor:${digit.repeat(32)}`) as [Did, Did, Did];
const MAX_DATA_CHANNEL_MESSAGE_CHARS = 262_144;

/** Three members with their whiteboards. `say` sends any text, so that tests can send invalid messages. */
function meeting() {
  const people = [ADA, BEN, CAL].map((did, at) => {
    // All clocks stand at 5, so the order of strokes drawn in these tests cannot come from the
    // clock alone.
    const hub = createWhiteboardSyncHub({ getMe: () => ({ did, name: `user${at}` }), now: () => 5 });
    const board = hub.boardOf(GROUP);
    return { did, hub, board, leave: board.open() };
  });
  const away = new Set<Did>();
  function say(from: Did, text: string) {
    expect(text.length).toBeLessThan(MAX_DATA_CHANNEL_MESSAGE_CHARS);
    for (const { did, hub } of people) {
      const isConnected = did !== from && !away.has(did) && !away.has(from);
      const message = isConnected && readWhiteboardMessage(text, from, GROUP);
      if (message) hub.dispatchRemote(message);
    }
  }
  for (const { did, hub } of people) hub.registerTransport((message) => say(did, JSON.stringify(message)));
  const [ada, ben, cal] = people.map(({ board }) => board) as [WhiteboardSync, WhiteboardSync, WhiteboardSync];
  /** When two members connect again, both send each other their whole whiteboard. */
  function reconnect(did: Did) {
    away.delete(did);
    // All histories are read before any is sent, so that nobody passes on what they receive here.
    // Members who stayed connected send theirs as well, so boards also get strokes they already
    // have.
    const histories = people.map((person) => [person.did, person.board.getHistory()] as const);
    for (const [from, history] of histories) for (const message of history) say(from, JSON.stringify(message));
  }
  return { ada, ben, cal, say, disconnect: (did: Did) => away.add(did), reconnect, leaveCal: people[2]!.leave };
}

const way = (length: number, at: (i: number) => [x: number, y: number]): WhiteboardPoint[] =>
  Array.from({ length }, (_, i) => {
    const [x, y] = at(i);
    return { x: Math.round(x * 10) / 10, y: Math.round(y * 10) / 10, pressure: 0.5 };
  });
const look = { color: '#3b82f6', size: 4 };
const ends = (board: WhiteboardSync) => board.getElements().map(({ points }) => [points[0], points.at(-1)]);

test('all members see the same whiteboard strokes at the same place, and a long stroke is sent in several parts that join', () => {
  const { ada, ben, cal } = meeting();
  const straight = way(3_000, (i) => [i / 10, 50]);
  ada.addElement({ ...look, tool: 'pen', points: straight });
  // The 80 points run from 200, 100 to 200 + 79 × 10 = 990 and 100 + 79 × 5 = 495. Two corners are
  // enough for a rectangle, so the other points are expected to be gone.
  ada.addElement({ ...look, tool: 'rect', points: way(80, (i) => [200 + i * 10, 100 + i * 5]) });
  // No point of this zigzag line can be removed.
  ben.addElement({ ...look, tool: 'pen', points: way(12_000, (i) => [i / 10, (i % 2) * 700]) });

  const [line, rect, ...scribble] = cal.getElements();
  expect(line?.points.length).toBeLessThan(100);
  expect([line?.points[0], line?.points.at(-1)]).toEqual([straight[0], straight.at(-1)]);
  expect(rect?.points.map(({ x, y }) => [x, y])).toEqual([
    [200, 100],
    [990, 495],
  ]);
  // Neighbouring parts share the point where they join, so each join counts twice. A part has at
  // most 5,000 points, so at least three are needed, and three have 12,002 points together.
  expect(scribble.reduce((sum, { points }) => sum + points.length, 0)).toBe(12_000 + scribble.length - 1);
  expect(scribble.slice(1).map(({ points }) => points[0])).toEqual(
    scribble.slice(0, -1).map(({ points }) => points.at(-1)),
  );
  expect([ends(ada), ends(ben)]).toEqual([ends(cal), ends(cal)]);

  cal.clearCanvas();
  expect([ada, ben, cal].map((board) => board.getElements())).toEqual([[], [], []]);
});

test('a member who joins late or reconnects gets the same whiteboard as the others, and cleared strokes stay deleted', () => {
  const { ada, ben, cal, disconnect, reconnect, leaveCal } = meeting();
  const dot = (x: number) => ({ ...look, tool: 'pen' as const, points: way(2, (i) => [x + i, 5]) });
  const shown = (board: WhiteboardSync) => board.getElements().map(({ points }) => points[0]?.x);
  disconnect(CAL);
  ada.addElement(dot(1));
  ben.addElement({ ...dot(2), tool: 'eraser' });
  ada.addElement(dot(3));
  expect(shown(cal)).toEqual([]);
  reconnect(CAL);
  expect([ada, ben, cal].map(shown)).toEqual([
    [1, 2, 3],
    [1, 2, 3],
    [1, 2, 3],
  ]);

  disconnect(CAL);
  // Cal misses the clearing and still has strokes 1, 2 and 3, which `reconnect` sends out after
  // the histories of Ada and Ben. They must not come back on those boards, and Cal has to learn of
  // the clearing from the histories.
  ada.clearCanvas();
  // The clock still reads 5, so this stroke must survive the clearing without a later clock time.
  ben.addElement(dot(4));
  reconnect(CAL);
  expect([ada, ben, cal].map(shown)).toEqual([[4], [4], [4]]);

  // The strokes are kept as long as the meeting or the whiteboard screen uses the whiteboard.
  const closeScreen = cal.open();
  closeScreen();
  expect(shown(cal)).toEqual([4]);
  leaveCal();
  expect(shown(cal)).toEqual([]);
});

test('a curve keeps its shape when points are removed from it', () => {
  const { ada, ben } = meeting();
  ada.addElement({
    ...look,
    tool: 'pen',
    points: way(2_000, (i) => [640 + 300 * Math.cos(i / 318), 360 + 300 * Math.sin(i / 318)]),
  });
  const { points } = ben.getElements()[0]!;
  expect(points.length).toBeLessThan(400);
  // The stroke is a circle. Half-way between two points that were kept, the stroke must still be on that circle.
  points.slice(1).forEach((to, at) => {
    const from = points[at]!;
    // The middle of a straight piece of length c lies about c² / (8 × 300) inside the circle. With
    // 0.3 allowed, neighbouring points can be about 27 pixels apart at most.
    expect(Math.abs(Math.hypot((from.x + to.x) / 2 - 640, (from.y + to.y) / 2 - 360) - 300)).toBeLessThan(0.3);
  });
});

const good = {
  id: 's1',
  authorDid: CAL,
  authorName: 'cal',
  tool: 'pen',
  color: '#ef4444',
  size: 4,
  points: way(3, (i) => [i, i * i]),
  createdAt: 10,
};
/**
 * Each row departs from a valid message in one respect, so a refusal can be put down to that
 * change.
 */
const refused: [what: string, message: object][] = [
  ['a stroke in the name of another member', { stroke: { ...good, authorDid: ADA } }],
  ['a stroke for the whiteboard of another group', { stroke: good, chatId: 'did:quor:group:e6e6e6e6e6e6e6e6' }],
  [
    'a stroke with a point that is not a number',
    { stroke: { ...good, points: [...good.points, { x: '5', y: null }] } },
  ],
  ['a stroke without points', { stroke: { ...good, points: undefined } }],
  ['a stroke with too many points', { stroke: { ...good, points: Array(6_000).fill({ x: 1, y: 1 }) } }],
  ['a stroke with an invalid color', { stroke: { ...good, color: 'url(https://example.com)' } }],
  ['a stroke that is wider than the board', { stroke: { ...good, size: 5_000 } }],
  ['a stroke with an unknown tool', { stroke: { ...good, tool: 'spray' } }],
  ['a text instead of a stroke', { stroke: 'pen' }],
];
test.each(refused)('an invalid stroke is not drawn: %s', (_what, message) => {
  const { ada, ben, say } = meeting();
  say(CAL, JSON.stringify({ action: 'stroke_add', chatId: GROUP, ...message }));
  expect([...ada.getElements(), ...ben.getElements()]).toEqual([]);
});

test('a member cannot change another member’s strokes, or fill the memory of the other devices', () => {
  const { ada, ben, say } = meeting();
  ada.addElement({ ...look, tool: 'pen', points: way(2, (i) => [i, i]) });
  const [drawn] = ben.getElements();
  const send = (stroke: object) => say(CAL, JSON.stringify({ action: 'stroke_add', chatId: GROUP, stroke }));
  // This stroke is valid and really comes from Cal, but has the id of Ada's stroke. It must
  // neither replace that stroke nor appear beside it.
  send({ ...good, id: drawn?.id });
  expect(ben.getElements()).toEqual([drawn]);

  send(good);
  // The same author and id with a later time, 11 after 10, replace the stroke, so `#ef4444` is
  // gone from the list.
  send({ ...good, createdAt: 11, color: '#ffffff', authorName: 'c'.repeat(500) });
  expect(ben.getElements().map(({ color }) => color)).toEqual([look.color, '#ffffff']);
  expect(ben.getElements()[1]?.authorName).toHaveLength(24);

  const long = { ...good, points: Array(5_000).fill({ x: 1, y: 1 }) };
  // Sends 100 × 5,000 = 500,000 points under new ids, of which Ben's board may keep just a part.
  for (let i = 0; i < 100; i++) send({ ...long, id: `long${i}` });
  expect(ben.getElements().length).toBeLessThan(60);
  ada.addElement({ ...look, tool: 'pen', points: way(2, (i) => [i, i]) });
  // Cal's many strokes take no room from Ada. Her clock reads 5 while those strokes claim 10, and
  // her new stroke still has to come last.
  expect(ben.getElements().at(-1)?.authorDid).toBe(ADA);

  // If a user has reached the limit of strokes for one author, their next stroke is refused and not sent.
  const scribble = { ...look, tool: 'pen', points: way(5_000, (i) => [i / 10, (i % 2) * 700]) } as const;
  let drawnNow = 0;
  // Ada's two short strokes have 4 points, so 49 scribbles bring her to 245,004, and a fiftieth
  // would bring her to 250,004. The bound of 100 ends the loop even if nothing is refused.
  while (drawnNow < 100 && ada.addElement(scribble)) drawnNow++;
  expect(drawnNow).toBe(49);
  expect(ends(ben)).toEqual(ends(ada));
});

test('invalid whiteboard messages are ignored', () => {
  // The texts fail at different steps: two are not JSON, two are JSON without fields, one has no
  // `chatId`, and the last has the right `chatId` but no action.
  for (const text of ['', '[]', 'null', '{', '{"action":"stroke_add"}', `{"chatId":"${GROUP}"}`])
    expect(readWhiteboardMessage(text, CAL, GROUP)).toBeNull();
});
