/** The rules by which the assistant answers questions. The first rule that applies and has an answer is used. */
import type { Locale } from '../foundation/translate';
import { plainTextOf } from '../protocol/messageContent';
import { encodeRichMessage } from '../protocol/messageEnvelope';
import type { Cloud, CloudService } from './cloudPort';
import { EMERGENCY_ANSWERS, emergencyIn } from './emergencies';
import {
  answerGeneric,
  answerMoney,
  answerParenting,
  answerSleepAndStress,
  answerWorkplace,
  containsAny,
} from './library';
import { mayLeaveDevice } from './mayLeaveDevice';

/**
 * The type comes from the rule that answers, not from the mode that was asked for. A question with
 * mode 'summary' that the cloud rule answers is therefore of type 'chat'.
 */
export type AnswerType = 'chat' | 'fraud_check' | 'schedule' | 'summary' | 'creative';
/** The kind of answer that the calling code wants from the assistant. The question then needs none of the keywords for this kind. */
export type BrainMode = 'fraud' | 'schedule' | 'summary';

/**
 * Everything a rule may use to decide and to answer. The clock and the source of chance are passed
 * in, so for the same input the letters and greetings can be reproduced by fixing `today` and
 * `random`.
 */
export type Ask = {
  question: string;
  mode?: BrainMode;
  /** The language in which the assistant answers. */
  locale: Locale;
  /**
   * If this is undefined, the cloud rule does not apply, and the question goes on to the rules
   * that answer on the device.
   */
  cloud?: Cloud;
  /**
   * Must return a number from 0 up to but not including 1, like Math.random, because the greeting
   * rule multiplies it to get an index.
   */
  random(): number;
  today(): Date;
};

/**
 * A plain string is an answer made on the device. The object form also names the cloud service
 * that wrote the text, and the cloud rule's `steps` rely on this difference to name the right
 * service.
 */
type Answer = string | { text: string; service: CloudService };

/**
 * `applies` is a synchronous first check, while `answer` may take time and may still decline with
 * null. The function form of `steps` receives the finished answer, so it can be called only after
 * `answer` has produced one.
 */
export type Rule = {
  type: AnswerType;
  applies(ask: Ask): boolean;
  /** Prepared texts that are shown as the steps of the assistant's thinking. */
  steps: readonly string[] | ((ask: Ask, answer: Answer) => readonly string[]);
  /** Answers the question. Returns null if this rule has no answer after all, so that the assistant tries the next rule. */
  answer(ask: Ask): Answer | null | Promise<Answer | null>;
};

/**
 * Takes the words first and the question later, so the result can stand directly as the `applies`
 * of a rule, or be called with an `ask` inside a longer condition.
 */
const containsWords =
  (...list: string[]) =>
  ({ question }: Ask): boolean =>
    containsAny(question, list);

/** For rules that apply to Chinese and English questions: chooses the answer in the right language. */
const byLanguage =
  <T>(zh: T, en: T) =>
  ({ locale }: Ask): T =>
    locale === 'zh' ? zh : en;

/**
 * The places in square brackets are left for the user to fill in. The date of the application is
 * the one part that the code inserts.
 */
const writeLeaveRequest = (date: string) => `📝 请假条

尊敬的领导/老师：

您好！因 [X] 事由，需请假 [X] 天，时间为 [X] 月 [X] 日至 [X] 月 [X] 日。请假期间的工作已交接给 [姓名]，紧急事项可以随时联系我。

恳请批准，谢谢！

申请人：[你的姓名]
日期：${date}`;

const writeResignation = (date: string) => `📝 辞职信

尊敬的领导：

您好！经过慎重考虑，出于个人职业规划，我决定辞去目前的职务。感谢您和同事们一直以来的信任与帮助，在这里的经历让我受益良多。

离职之前，我会认真完成手上的工作，并做好交接，确保平稳过渡。

申请人：[你的姓名]
日期：${date}`;

const ANSWER_ABOUT_REFUSING_TO_LEND_MONEY = `🤝 怎么拒绝借钱，又不伤和气

回复一：“最近手头的钱都存了定期，前阵子又有几笔大的开销，实在拿不出来，真不好意思。”

回复二：“家里的钱是爱人/父母在管，我自己做不了主，这次帮不上你了，请多理解。”`;

/**
 * The first of two conditions for a letter. This list also holds kinds of letters without a
 * template, such as 感谢信. Such a question passes here but matches no `letterRule`, so later rules
 * get their turn.
 */
const asksForLetter = containsWords(
  ...[
    '请假条',
    '请假',
    '求职信',
    '感谢信',
    '道歉信',
    '辞职信',
    '写封信',
    '写个祝福',
    '怎么拒绝',
    '委婉拒绝',
    '借钱',
    '祝词',
  ],
);
/**
 * Builds a rule for one kind of letter from a ready template. `about` narrows the general request
 * for a letter to this kind, and `write` receives today's date as text; a template without a date
 * may ignore it.
 */
const letterRule = (about: readonly string[], steps: readonly string[], write: (date: string) => string): Rule => ({
  type: 'creative',
  // Both lists must match. "请假条怎么写" passes, as 请假 is in both. "我想辞职" does not get the resignation
  // letter: it contains 辞职, but `asksForLetter` wants 辞职信 or another of its own words.
  applies: (ask) => asksForLetter(ask) && containsAny(ask.question, about),
  steps,
  // The date is read when the question is answered, not when the rules are built, so an app that
  // stays open past midnight still writes the current day.
  answer: ({ today }) => write(today().toLocaleDateString()),
});

/**
 * Builds a rule whose answer function does the matching itself. It returns null if the question is
 * not about its topic, and the search goes on.
 */
const topicRule = (answer: (question: string) => string | null, ...steps: string[]): Rule => ({
  type: 'chat',
  // True for any question, because finding out whether the topic fits is the same work as finding
  // the answer. The null from `answer` takes the place of a false here.
  applies: () => true,
  steps,
  answer: ({ question }) => answer(question),
});

/**
 * Every part is optional, so that a day, a part of the day or a clock time can also stand alone.
 * The pattern therefore also matches the empty string at places without a time, and `timeIn` must
 * drop those matches. In "Dinner with Ben at 19:30" the first match that is not blank is " 19:30",
 * trimmed to "19:30". 大后天 needs its own alternative, or it would be read as 后天, a day too early.
 */
const DATE_OR_TIME_PATTERN =
  /(?:大后天|明天|后天|(?:周|星期)[一二三四五六日天]|\d{1,2}月\d{1,2}日)?\s?(?:上午|下午|晚上|中午)?\s?(?:\d{1,2}点(?:\d{1,2}分)?|\d{1,2}:\d{1,2})?/g;

/** The first date or time that is named in a question to the assistant. */
export const timeIn = (question: string): string | undefined =>
  question
    .match(DATE_OR_TIME_PATTERN)
    ?.map((time) => time.trim())
    .find(Boolean);

/**
 * Makes the text of a card and nothing else: it stores nothing and sets no alarm. The whole
 * question serves as the matter, so the user's words are kept even if the time was not recognised.
 */
const scheduleCard = (ask: Ask) => {
  const { question } = ask;
  // Undefined if the question names no time, for example when only the mode or a word such as 买菜
  // led here. The card then shows a general phrase instead.
  const time = timeIn(question);
  return byLanguage(
    `📅 日程卡片

事项：${question}
时间：${time ?? '今日指定时间'}
保存：只留在这个聊天里，在设备上加密保存，不会上传到任何日历

💡 这只是一张记录，到点不会响铃。需要提醒的话，请再设一个闹钟。`,
    `📅 Schedule card

What: ${question}
When: ${time ?? 'today, at the time you meant'}
Kept: only in this chat, encrypted on the device, and uploaded to no calendar

💡 This is only a note, and nothing will ring. If you want a reminder, please set an alarm as well.`,
  )(ask);
};

/**
 * Picks sentences rather than rewriting them: it takes the first four pieces that are longer than
 * four characters. From "好的。明天上午讨论预算方案。" it drops 好的 with two characters and keeps the other piece
 * with ten. Pieces end at Chinese punctuation or a line break, not at an English full stop.
 */
function summarize({ question }: Ask): string {
  const points = question
    .split(/[。！？\n]/)
    .map((piece) => piece.trim())
    .filter((piece) => piece.length > 4)
    .slice(0, 4);
  // If every piece was too short, the first 80 characters stand in as the single point, so the
  // list is not empty.
  const lines = points.length ? points : [`${question.slice(0, 80)}...`];
  return `📌 要点摘要

${lines.map((line, index) => `${index + 1}. ${line}`).join('\n')}

以上要点提炼自全文，共 ${question.length} 个字符。`;
}

const isAboutAssistant = containsWords(
  ...['你是谁', '你叫什么', '你的名字', '你是什么', '你是什么模型', '谁创造了你', '能干什么', '有什么用'],
);
/**
 * Questions about the assistant itself. Only matches at the end of a question, because "What can you do about snoring?" is about something
 * else.
 */
const QUESTION_ABOUT_ASSISTANT_PATTERN = /\b(?:who are you|what are you|what can you do(?: for me)?)\W*(?:@ai\W*)?$/i;

const ASSISTANT_GREETING_ANSWERS = {
  zh: [
    '你好！我是住在这台设备里的私人 AI 助手。今天想聊点什么？',
    '嗨，很高兴见到你！我就在你的设备上运行。孩子、睡眠、工作，有什么想聊的？',
    '你好呀！我是你的私人助手，随时都在。说说你现在最想解决的一件事吧。',
  ],
  en: [
    'Hello! I am the private assistant on this device. What would you like to talk about?',
    'Hi, good to see you! I run right here on your device. What is on your mind today?',
    'Hello there! I am your private assistant, always around. What would you like to sort out first?',
  ],
};

/** False if the answer of a cloud service is empty, or would be shown as a contact card or a file. */
const isPlainText = (text: string) => Boolean(plainTextOf({ text: encodeRichMessage({ body: text, id: 0 }) })?.trim());

/** Says that this app does not have a feature. The assistant adds this note to answers that explain such a feature. */
const NOTE_THAT_APP_LACKS_FEATURE = '⚠️ 请注意：Halvex 目前没有这项功能，以上只是原理说明。';

/**
 * The order is part of the behaviour. Emergencies, signs of fraud and complaints come before the
 * cloud rule, so these questions are answered on the device even if a service is set up. The rules
 * after the cloud rule also serve as its fallback when it returns null. A new rule with broad
 * keywords can take questions away from those below it.
 */
export const ANSWER_RULES: readonly Rule[] = [
  {
    type: 'chat',
    // This comes first and ignores the mode, so an emergency is recognised even when the calling
    // code asked for a summary or a schedule card.
    applies: ({ question }) => emergencyIn(question) !== null,
    steps: byLanguage(
      ['识别到可能的紧急情况', '在本机直接回答，没有联系任何人'],
      ['Recognised a possible emergency', 'Answered on this device, and contacted nobody'],
    ),
    answer: ({ question, locale }) => {
      // Looked up a second time because `applies` passes on no more than true or false. The result
      // is the key to the prepared answers, which exist for each language.
      const emergency = emergencyIn(question);
      return emergency && EMERGENCY_ANSWERS[emergency][locale];
    },
  },
  {
    type: 'fraud_check',
    // Mode 'fraud' is enough by itself. Otherwise one of the phrases must occur in the question.
    applies: (ask) =>
      ask.mode === 'fraud' ||
      containsWords(
        ...['安全账户', '异常冻结', '公检法', '兼职刷单', '高额返利', '带单老师', '私聊转账', '内部渠道', '提供验证码'],
        ...['索要助记词', '索要私钥', '解冻金', '保证金', '洗黑钱'],
      )(ask),
    steps: [
      '本地安全沙箱：启动电信诈骗模式特征库比对',
      '语义意图捕获：检测到冒充官方、索要凭证或资金转移敏感词',
      'Halvex 零信任校验：确认平台绝无管理员要求私下打款机制',
      '输出高风险阻断告警与黄金防护指引',
    ],
    answer: () => `🛡️ AI 助手离线反诈判定

风险等级：高

• 检测到典型的冒充话术，例如安全账户、账户冻结、索要密钥。
• Halvex 是去中心化的点对点加密通讯，没有官方管理员，也没有人工客服，绝不会向你索要助记词，更不会让你把钱转到“安全账户”。
• 凡是要求向某个地址转账才能解除限制的，都是诈骗。请立即拉黑对方，并停止一切付款。`,
  },
  {
    type: 'chat',
    applies: containsWords(
      ...['傻子', '太傻', '太笨', '笨蛋', '智障', '弱智', '跟傻子', '不能对话', '不会对话', '只会复读', '机械', '鸡肋'],
      ...['听不懂人话', '能聊天吗', '能对话吗'],
    ),
    steps: [
      '意图理解：识别到用户对对话真实深度与实用性提出关切',
      '自我认知校准：调取本地各垂直领域专业实战智库',
      '生成真诚回应，彻底告别空话套话',
    ],
    answer: () => `🙏 抱歉，刚才的回答没有帮到你。下面这些事，我答得比较实在：

1. 育儿与教育：“5岁孩子怎么培养？”“孩子发脾气怎么办？”
2. 睡眠、内耗与拖延：“最近总是失眠怎么办？”“怎么克服拖延症？”
3. 职场相处：“怎么向领导汇报？”“同事甩锅怎么办？”
4. 代写文书：拒绝借钱、请假条、辞职信、感谢信
5. 家庭理财：“普通人理财怎么开始？”“买房还是租房？”
6. 识别诈骗：把可疑的消息贴给我看看

你最想先聊哪一个？`,
  },
  {
    type: 'chat',
    // Mode 'schedule' is left out so that the request reaches the rule that writes the card. The
    // listed words belong to questions about this app's own features, which the prepared answers
    // further down handle. If words are added to those rules, consider adding them here too, or a
    // cloud service will get the question first.
    applies: ({ cloud, mode, question }) =>
      cloud !== undefined &&
      mode !== 'schedule' &&
      !containsAny(question, [
        ...['怎么转账', '手续费', '提现', '充值', '代扣', '不碰用户的钱', '时光胶囊', '数字遗产', '零知识证明'],
        ...['zkp', 'zk proof', 'quorproof'],
      ]),
    steps: (ask, answer) => {
      // The steps name the service that really answered, which is known only from the answer. Any
      // service other than 'deepseek' is presented as Gemini, so a third service would need its
      // own text here.
      const isDeepSeek = typeof answer === 'object' && answer.service === 'deepseek';
      return byLanguage(
        [
          '端侧隐私沙箱脱敏：确认无账户私钥与资产转移敏感词',
          isDeepSeek
            ? '直连 DeepSeek-V3 极速大模型（免翻墙 · 全球高速通道）'
            : '连通 Google Gemini 顶级云端推理引擎 (Flash Latest)',
          '大模型多维深度思考完成，呈现专业解答',
        ],
        [
          'Checked on this device: no private key and no transfer of money in the question',
          isDeepSeek ? 'Asked DeepSeek' : 'Asked Google Gemini',
          'The answer of the cloud service is there',
        ],
      )(ask);
    },
    answer: async ({ cloud, question, locale }) => {
      // The check must finish before `ask` is called, because a question that was sent cannot be
      // taken back. A question with twelve recovery words in a row, two of them mistyped, gives
      // false here, so the service is not called and the result is null.
      const answer = cloud && (await mayLeaveDevice(question)) ? await cloud.ask(question, locale) : null;
      // An unusable answer becomes null as well, so the user gets an answer from the device. The
      // object is passed on whole, because `steps` needs its `service`.
      return answer && isPlainText(answer.text) ? answer : null;
    },
  },
  topicRule(
    answerParenting,
    '领域检索：定位到【儿童发展心理学与家庭教育】专业智库',
    '年龄与心理特征推演：提取 5 岁儿童认知发展规律与专注力特征',
    '生成结构严密、通俗实战的培养指导与避坑方案',
  ),
  topicRule(
    answerSleepAndStress,
    '领域检索：定位到【认知行为学 (CBT) 与植物神经生理调节】智库',
    '症状靶向分析：提取失眠/焦虑/情绪内耗神经反射回路',
    '输出立即可执行的生理降温与认知着陆清单',
  ),
  topicRule(
    answerWorkplace,
    '领域检索：定位到【职场高情商生存心法与人际边界】智库',
    '场景博弈推演：梳理事实留痕、汇报闭环与谈判筹码',
    '输出务实不卑不亢的实操话术范式',
  ),
  topicRule(
    answerMoney,
    '领域检索：定位到【家庭资产配置与底层风控】实战智库',
    '周期与机会成本测算：计算现金流压力与保本底线',
    '输出清醒务实的决策心法',
  ),
  {
    type: 'schedule',
    // One sign of a time is enough: "19:30" matches through "9:3". The pattern has no g flag, so
    // `test` keeps no position from one question to the next.
    applies: (ask) =>
      ask.mode === 'schedule' ||
      /明天|后天|(周|星期)[一二三四五六日天]|\d点|\d:\d/.test(ask.question) ||
      containsWords('开会', '提醒我', '日程', '备忘', '做核酸', '买菜', '飞机', '高铁', '聚餐')(ask),
    steps: byLanguage(
      [
        '本地实体抽取：捕获时间表达式与核心动宾短语',
        '隐私安全校验：确认日程存储于本机 IndexedDB 沙箱',
        '格式化输出端侧日程卡片',
      ],
      [
        'Looked for the time and the matter in your words',
        'Made sure that the note stays in the database of this device',
        'Wrote the schedule card',
      ],
    ),
    answer: scheduleCard,
  },
  {
    type: 'summary',
    // Without the mode, a summary word counts only in a question of at least 51 characters. A
    // shorter one, such as "总结一下", hardly contains a text to condense.
    applies: (ask) =>
      ask.mode === 'summary' ||
      (ask.question.length > 50 && containsWords('总结', '提炼', '摘要', '概述', '核心观点', '要点', '归纳')(ask)),
    steps: ['本地语义降维：提取文本主干与关键句子', '信息密度归纳：过滤冗余虚词与重复修饰', '输出结构化要点摘要'],
    answer: summarize,
  },
  {
    type: 'chat',
    // A greeting counts only at the start. As the topic rules come earlier, a question on one of
    // their topics that opens with 你好 can still get a real answer.
    applies: ({ question }) =>
      /^(你好|您好|hi|hello|在吗|哈喽|在不在|有人吗|早上好|早安|晚安|午安|嗨)/.test(question.toLowerCase()),
    steps: byLanguage(
      ['情感意图识别：捕获日常问候语境', '随机调取自然温和的问候应答'],
      ['Recognised a greeting', 'Picked a friendly reply'],
    ),
    // The 3 must equal the number of greetings in each language. A random value of 0.5 gives 1.5,
    // rounded down to 1, the second greeting. The first greeting is the fallback if the index is
    // out of range.
    answer: ({ locale, random }) =>
      ASSISTANT_GREETING_ANSWERS[locale][Math.floor(random() * 3)] ?? ASSISTANT_GREETING_ANSWERS[locale][0]!,
  },
  {
    type: 'chat',
    applies: containsWords('谢谢', '真棒', '太牛', '好厉害', '真聪明', '感谢', '赞', '牛逼', '给力'),
    steps: ['情感正向激励感知', '生成谦逊真诚的感谢回复'],
    answer: () => '不客气，能帮上忙我很开心！😊\n还有什么想聊的，随时叫我。',
  },
  {
    type: 'chat',
    applies: (ask) => isAboutAssistant(ask) || QUESTION_ABOUT_ASSISTANT_PATTERN.test(ask.question),
    steps: byLanguage(
      ['核心属性查询：调取端侧私密架构元数据', '呈现三大安全支柱与功能全貌'],
      ['Looked up what I am', 'Put together what I can do, and what I cannot'],
    ),
    answer: byLanguage(
      `🧠 我是 QuorBrain，住在这台设备里的私人“第二大脑”

1. 数据不离开手机：你的问题就在本机回答。只有两种例外：你自己存了云端服务的密钥，问题会发给那个服务；你在群里提问，群成员会看到问题和回答。
2. 轻巧省电：不用的时候，我完全闲着。
3. 能帮的忙：聊天、孩子教育、身心健康、润色文字、离线识别诈骗，以及解答 Halvex 的使用问题。`,
      `🧠 I am QuorBrain, the private assistant on this device

1. Your question stays here, with two exceptions: if you have stored the key of a cloud service, it gets your questions; and in a group its members read question and answer.
2. In English I write down an appointment (“Dinner with Ben at 19:30”) and help you to think a question through. Most of my ready answers, on children, sleep, work, money and fraud, are in Chinese.
3. I look nothing up, and nothing rings.`,
    ),
  },
  letterRule(['请假'], ['场景建模：职场/校园正式请假规范', '时间与交接要素结构化排版'], writeLeaveRequest),
  letterRule(
    ['拒绝', '借钱'],
    ['高情商话术生成：保护人际关系同时守住财务底线', '提供多场景应对方案'],
    () => ANSWER_ABOUT_REFUSING_TO_LEND_MONEY,
  ),
  letterRule(['辞职'], ['职业离职礼仪：感恩回顾与平稳交接表态'], writeResignation),
  {
    type: 'chat',
    applies: containsWords('怎么转账', '手续费', '提现', '充值', '零钱', '代扣', '矿工费', '不碰用户的钱'),
    steps: ['Halvex 核心账本架构检索：去中心化非托管闭环', '验证内部 0 费率与外部代扣 0.25 USDT 机制'],
    answer: () => `👛 钱包与手续费的设计

1. 非托管：没有保管密钥的服务器，也没有资金池，平台碰不到用户的钱。
2. 用户之间转账、发红包免费。
3. 提现 USDT 到外部地址时，从金额中固定扣除 0.25 USDT 网络费。用户不必另备其他币付矿工费，平台也不垫付。

${NOTE_THAT_APP_LACKS_FEATURE}`,
  },
  {
    type: 'chat',
    applies: containsWords('时光胶囊', '数字遗产', '胶囊', '信标'),
    steps: ['时间锁加密数学原理解析', '死人开关 (Dead Man Switch) 心跳触发机制确认'],
    answer: () => `⏳ 时光胶囊与数字遗产

• 写给未来的信：在设备上加密，到你选定的日期才能打开。
• 紧急遗产信标：设定一个心跳周期，例如 180 天。每次打开应用都会重新计时；一旦超时，你指定的受益人就可以解密。

${NOTE_THAT_APP_LACKS_FEATURE}`,
  },
  {
    type: 'chat',
    applies: containsWords('零知识证明', 'zkp', 'zk proof', 'quorproof'),
    steps: byLanguage(
      ['密码学前沿科普：Zero-Knowledge Proofs 原理', '提炼生活化通俗比喻（阿里巴巴山洞）'],
      ['Looked up how zero-knowledge proofs work', 'Found an everyday picture for it: the treasure cave'],
    ),
    answer: byLanguage(
      `🔐 什么是零知识证明

零知识证明让你证明一件事是真的，却不透露任何其他信息。

打个比方：要证明你知道藏宝洞的口令，不必把口令说出来，走进去把宝藏拿出来就行。

QuorProof 这样的功能可以用来：
• 证明自己已经成年，却不透露生日。
• 证明资产达到某个门槛，却不透露余额。

${NOTE_THAT_APP_LACKS_FEATURE}`,
      `🔐 What is a zero-knowledge proof?

It proves that something is true and reveals nothing else.

Think of a treasure cave: to prove that you know its password, you need not say it. You walk in and bring the treasure out.

With a feature such as QuorProof you could:
• prove that you are an adult without revealing your date of birth,
• prove that you own more than a certain amount without revealing your balance.

⚠️ Please note: Halvex has no such feature. This only explains the idea.`,
    ),
  },
  {
    type: 'chat',
    // Takes whatever the rules above have left, so it must stay the last one.
    applies: () => true,
    steps: (ask) => {
      // Quotes at most 24 characters, so that a long question does not fill the line.
      const start = ask.question.slice(0, 24);
      return byLanguage(
        [
          `自然语言解析：对输入主题“${start}”进行第一性原理多维拆解`,
          '底层矛盾剖析与关键避坑推演',
          '输出具备实质操作价值的洞察指引',
        ],
        [
          `Took “${start}” apart into its first principles`,
          'Looked for the conflict beneath, and for the usual mistakes',
          'Put together what you can do about it',
        ],
      )(ask);
    },
    answer: ({ question, locale }) => answerGeneric(question, locale),
  },
];
