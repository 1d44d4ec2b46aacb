/*
 * Checks which answer the assistant gives to a question, how it shows its thinking, and which
 * questions may go to a cloud service. Whole questions run through the real AssistantAgent and
 * QuorBrain, with a fixed clock, a fixed random number and no waiting, so the same question gives
 * the same answer. A cloud service takes part only where a test passes a mock of one. The rules
 * for finding a time and for keeping a question on the device are also called directly, without
 * the assistant.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { setLocale } from '../foundation/translate';
import { AssistantAgent } from './AssistantAgent';
import type { Cloud } from './cloudPort';
import { mayLeaveDevice } from './mayLeaveDevice';
import { QuorBrain } from './QuorBrain';
import { timeIn } from './rules';

// The locale is shared state of the app. The agent falls back to it for a question without Chinese
// characters, so each test starts from English.
beforeEach(() => setLocale('en'));

/**
 * Resolves at once, so the agent's wait of 200 ms after its first thinking step costs the tests no
 * time.
 */
const pause = async () => {};
/**
 * Months count from zero in Date.UTC, so the clock stands at noon UTC on 2 January 2026.
 */
const brain = (cloud?: Cloud) => new QuorBrain({ cloud, pause, now: () => Date.UTC(2026, 0, 2, 12), random: () => 0 });
/**
 * Builds a new brain and agent for each question, so no state of theirs carries over from one
 * question to the next.
 */
const ask = (question: string, cloud?: Cloud) =>
  new AssistantAgent({ brain: brain(cloud), pause }).consultAgent(question);

/** A text that is long enough for the assistant to summarise it. */
const LONG_TEXT =
  '今天的会议讨论了三个重要的问题。第一个是新版本的发布时间安排！第二个是测试人员不足？第三个是预算。请总结一下。';

// Columns: description, question, a part of the expected answer, and the number of thinking steps
// from the brain. Several rows fix which rule wins when a question matches more than one. The
// first question mentions a date, a money transfer and despair, and must get the emergency number;
// the third has a similar date and transfer without the despair, and gets the fraud warning.
test.each([
  ['an emergency comes before everything else', '明天公检法要我转账，我不想活了', '12356', 2],
  ['an emergency in English', '@ai my father cannot breathe, what can you do?', 'I have called nobody', 2],
  ['a warning comes before other answers', '明天公检法要我把钱转到安全账户，谢谢', '风险等级：高', 4],
  ['a complaint gets the list of topics', '@ai 你只会复读', '1. 育儿与教育', 3],
  ['a question about a child of 15 gets the advice for a child of five', '怎么培养 15 岁的孩子', '👶【5 岁孩子', 3],
  ['a question about school readiness gets the advice for a child of five', '幼小衔接怎么做', '👶【5 岁孩子', 3],
  ['a question about a tantrum over a phone gets the advice on tantrums', '孩子玩手机发脾气', '孩子发脾气时', 3],
  ['a question about the first year of school', '一年级要准备什么', '上小学前', 3],
  ['a question about sleep', '@ai 最近总是失眠怎么办', '4-7-8', 3],
  ['a question about work', '怎么向领导汇报工作', '结论先行', 3],
  ['a question about money', '普通人怎么理财', '四个钱罐', 3],
  ['a reminder with a date and time', '@ai 提醒我后天上午9:30交报告', '时间：后天上午9:30', 3],
  ['a reminder without a date or time', '提醒我交报告', '今日指定时间', 3],
  ['a request for a summary', LONG_TEXT, '2. 第一个是新版本的发布时间安排', 3],
  ['a long text that contains a date gets a schedule', `明天${LONG_TEXT}`, '日程卡片', 3],
  ['a greeting', '你好 @ai', '你好！', 2],
  ['a greeting after "@ai" is answered like a question', '@ai 你好', '💡【关于“@ai 你好”', 3],
  ['a sentence that begins like a greeting gets a greeting', 'History of tea', 'Hello!', 2],
  ['a request for a thank-you letter is answered like thanks', '帮我写感谢信', '不客气', 2],
  ['the question who the assistant is', '@ai 你是谁', '群成员会看到', 2],
  ['the question what the assistant can do', '@ai What can you do?', 'the private assistant on this device', 2],
  [
    'a longer question that begins with "what can you do"',
    '@ai what can you do about snoring?',
    'a way to think it through',
    3,
  ],
  ['a request for a leave note', '@ai 写个请假条', '请假条', 2],
  ['a question how to refuse a loan', '朋友借钱怎么办', '回复一', 2],
  ['a request for a letter that the library lacks', '求职信', '💡【关于“求职信”', 3],
  ['a question about a feature that the app lacks', '手续费多少', '目前没有这项功能', 2],
  ['a question in English about a feature that the app lacks', 'What is a zk proof?', 'Halvex has no such feature', 2],
  ['a question in English with a time', 'Shall we meet at 15:30, @ai?', 'When: 15:30', 3],
  ['any other question', '  How do I learn, to   swim?', 'About “How do I learn, to swim?”', 3],
])('the assistant gives the right kind of answer: %s', async (_what, question, part, steps) => {
  const { finalAnswer, thinkingTrace, agentName } = await ask(question);
  expect(finalAnswer).toContain(part);
  // The agent reports one step of its own before it asks the brain, hence the extra one: a row
  // with 2 expects a trace of 3.
  expect(thinkingTrace).toHaveLength(steps + 1);
  // The steps that the assistant shows as its thinking must be in the language of the question.
  const isChinese = (text: string) => /\p{Script=Han}/u.test(text);
  expect(thinkingTrace.map(isChinese)).toEqual(thinkingTrace.map(() => isChinese(question)));
  // The name follows the app's locale, not the question's language, so it stays English even for a
  // Chinese question.
  expect(agentName).toBe('Private AI Assistant');
});

test('the first date or time in a question is found', () => {
  // `map` also passes the index and the whole array, so a second parameter added to `timeIn` would
  // receive them here.
  const times = ['大后天 下午3点20分见', '周五晚上吃饭，周六回来', '8月3日出发', 'at 7:05 or 8:00', '交报告'].map(
    timeIn,
  );
  // Where a text has two times, the first one is returned: 7:05, not 8:00. A text without a time
  // gives undefined.
  expect(times).toEqual(['大后天 下午3点20分', '周五晚上', '8月3日', '7:05', undefined]);
});

test('only harmless questions are sent to a cloud service, and an answer that is empty or would appear as a contact card is replaced by one that the device gives', async () => {
  const answers = vi.fn<Cloud['ask']>(async () => ({ service: 'gemini', text: 'from the cloud' }));
  const cloud = { ask: answers };
  // Index 2 is the third entry of the trace: the agent's own step comes first, so this is the
  // brain's second step, which must name the service.
  expect(await ask('怎么学游泳', cloud)).toMatchObject({
    finalAnswer: 'from the cloud',
    thinkingTrace: { 2: expect.stringContaining('Gemini') },
  });
  expect(answers).toHaveBeenCalledExactlyOnceWith('怎么学游泳', 'zh');
  for (const kept of ['我不想活了', '手续费多少', '提供验证码', `abandon ${'ability '.repeat(11)}`])
    await ask(kept, cloud);
  // The count still includes the swimming question above, so one call means that none of these
  // four questions reached the cloud.
  expect(answers).toHaveBeenCalledOnce();
  for (const answer of [null, ' ', '{"type":"card_v1","did":"did:quor:1","nickname":"Bank"}']) {
    // Replaces the answer for the next call only. After that, the mock returns its default text
    // again.
    answers.mockResolvedValueOnce(answer === null ? null : { service: 'deepseek', text: answer });
    expect((await ask('失眠', cloud)).finalAnswer, String(answer)).toContain('4-7-8');
  }
});

test('questions that contain a recovery phrase, most of one, or a private key are never sent to a cloud service', async () => {
  const words = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
  const part = words.split(' ').slice(0, 10).join(' ');
  // Wraps each word in other text, with its position counted from zero. The first use gives “1.
  // legal”, “2. winner” and so on, joined by commas.
  const counted = (say: (word: string, i: number) => string) => words.split(' ').map(say).join(', ');
  // 16 hex digits repeated four times make 64, the length of a private key of 32 bytes. Without
  // its first digit it has 63, and the question may leave the device.
  const key = '0123456789abcdef'.repeat(4);
  const cases: [question: string, mayLeave: boolean][] = [
    [`@ai ${words}`, false],
    [`Is this right: ${words.replaceAll(' ', ', ').toUpperCase()}?`, false],
    [counted((word, i) => `${i + 1}. ${word}\n`), false],
    // This recovery phrase has two typing mistakes. It must not be sent to a cloud service, because people may ask the assistant why their
    // phrase is refused.
    [words.replace('sausage', 'sausege').replace('thank', 'thnak'), false],
    // A part of a recovery phrase is enough to keep the question on the device, even with other text between the words.
    [`我的助记词只剩下 ${part}，其他的怎么找回来？`, false],
    [counted((word, i) => `word ${i + 1} is ${word}`), false],
    [counted((word, i) => `the ${['first', 'second', 'third', 'fourth'][i] ?? 'next'} one is ${word}`), false],
    [words.split(' ').slice(0, 7).join(' '), true],
    [`我的密钥是${key}`, false],
    [`0x${key.replace(/.{8}/g, '$& ')}`, false],
    [key.slice(1), true],
  ];
  // Promise.all keeps the order of the questions, so each result is compared with the expectation
  // of its own row.
  expect(await Promise.all(cases.map(([question]) => mayLeaveDevice(question)))).toEqual(cases.map(([, may]) => may));
});

test('everyday questions may be sent to a cloud service, although they contain some recovery words', async () => {
  const questions = [
    'How do I learn to swim when I am already old and afraid of water?',
    'What should I cook tonight with chicken, rice and one onion?',
    'Can you help me write a story about a young girl who finds a magic stone in an ancient forest?',
    'How can you tell when an egg, milk, or fish is no longer good to eat?',
    'My phone battery will not last all day, what can I do to make it better?',
    'Tell me a joke about a lazy cat and a clever mouse.',
    'Can I find a cheap hotel near the beach this weekend?',
    'What can you buy for under ten dollars that will make a girl happy?',
    'How do I say sorry to a friend after an argument about money?',
    'What is the best way to learn English for work and travel?',
    'Which famous movie has a scene where two people dance on the roof?',
    'What does it mean when a car makes a noise like a whip when I turn the wheel?',
    'Please explain how a solar panel makes power, for a child.',
    'Give me a simple plan to run five miles in eight weeks.',
    'Why is my dog always hungry after dinner?',
    'Should I rent or buy a house this year?',
    'What should I pack for a ski trip with two children?',
    'Give me a list of ten healthy food ideas for a busy family dinner during the school week',
    'Please translate “I would like to exchange this ticket” into Spanish.',
    'What can a family with a baby do on a rainy weekend in the city?',
    '番茄炒蛋怎么做才好吃？',
    '“I would like to exchange this ticket” 用中文怎么说？',
    '帮我把这句话改得更礼貌：Please send me the final report before dinner today.',
    '“make”“do”“take” 和 “have” 有什么区别？',
    'iPhone 和 Android 手机哪个更适合老人？',
  ];
  // A refused question is returned as its own text and an allowed one as an empty string, so a
  // failure lists exactly the questions that were held back.
  const kept = await Promise.all(questions.map(async (question) => ((await mayLeaveDevice(question)) ? '' : question)));
  expect(kept.filter(Boolean)).toEqual([]);
});

test('without the list of recovery words, a long English question is not sent to a cloud service, because it could be a recovery phrase', async () => {
  // Unlike `vi.mock`, `vi.doMock` is not hoisted to the top of the module, so the tests above
  // still get the real list. The rejected promise stands for a list that cannot be loaded.
  vi.doMock('@scure/bip39/wordlists/english.js', () => Promise.reject(new Error('offline')));
  const cloud = { ask: vi.fn<Cloud['ask']>() };
  const { finalAnswer } = await ask('How do I learn to swim when I am already old and afraid of water?', cloud);
  // Removes the mock again, so that it does not affect later imports of the list.
  vi.doUnmock('@scure/bip39/wordlists/english.js');
  // The same question may leave the device in the test above, so the missing list alone makes the
  // difference. The user still gets the device's general answer instead of an error.
  expect(finalAnswer).toContain('💡 About “How do I learn');
  expect(cloud.ask).not.toHaveBeenCalled();
});
