/**
 * Long answers that the assistant gives without a network. There is one list for each topic. In a list, the first entry that matches the
 * question gives the answer. Keywords and answers are in Chinese, so English questions match none.
 */

export type Theme = { applies(question: string): boolean; answer: string };

/**
 * Compares plain substrings, which suits Chinese because it has no spaces between words. Upper and
 * lower case are not treated as equal, and an empty list matches nothing. An empty word in a list
 * would match every question.
 */
export const containsAny = (question: string, words: readonly string[]): boolean =>
  words.some((word) => question.includes(word));

/**
 * Builds the usual entry, for which a single keyword is enough. An entry that needs a combination
 * of words writes its own applies(), as the first parenting entry does.
 */
const theme = (words: readonly string[], answer: string): Theme => ({
  applies: (question) => containsAny(question, words),
  answer,
});

/**
 * Each of these names the age or the stage of kindergarten so clearly that it is enough without a
 * second word.
 */
const KEYWORDS_OF_PARENTING_QUESTIONS_ABOUT_FIVE_YEAR_OLDS = [
  '5岁',
  '五岁',
  '四五岁',
  '幼小衔接',
  '幼儿园大班',
  '幼儿园中班',
  '学龄前',
];
/**
 * These words are too general on their own: 怎么培养习惯 is not about a small child. They count for the
 * first parenting entry only together with a word from the next list.
 */
const KEYWORDS_OF_QUESTIONS_ABOUT_PARENTING = ['孩子教育', '培养', '教育', '育儿'];
/**
 * A bare 5 could be about anything, so this list is only consulted along with the one above. It
 * catches ages written differently: 孩子5周岁怎么培养 does not contain 5岁, but it has both 培养 and 5.
 */
const KEYWORDS_OF_QUESTIONS_ABOUT_SMALL_CHILDREN = ['5', '五', '幼儿', '幼儿园'];

/**
 * The order decides when several entries match. 5岁孩子不听话 fits the first entry through 5岁 and the
 * second through 不听话, and gets the first answer. An entry inserted higher up takes questions away
 * from those below it.
 */
const PARENTING_ANSWERS: readonly Theme[] = [
  {
    // There are two ways to match: one clear keyword, or a general word about parenting together
    // with a hint of the age. The inner parentheses keep that pair together.
    applies: (question) =>
      containsAny(question, KEYWORDS_OF_PARENTING_QUESTIONS_ABOUT_FIVE_YEAR_OLDS) ||
      (containsAny(question, KEYWORDS_OF_QUESTIONS_ABOUT_PARENTING) &&
        containsAny(question, KEYWORDS_OF_QUESTIONS_ABOUT_SMALL_CHILDREN)),
    answer: `👶【5 岁孩子，培养什么、怎么培养】

5 岁是从“万物有灵”走向初步逻辑的过渡期，也是规则意识和自我控制的敏感期。这一年打下的底子，比提前学多少知识更重要。

一、五个重点

1. 保护好奇心，不靠死记硬背
• 他问“为什么”时，先反问一句“你觉得呢”，再一起找答案。
• 少考他，多陪他拆、拼、种、观察。

2. 接纳情绪，教他说出来
• 先替他命名：“积木倒了，你很生气。”
• 情绪都可以有，伤人和摔东西不可以。

3. 养护专注力
• 这个年龄的有意注意大约 15 到 20 分钟，他专心时不要打断，并减少屏幕时间。
• 每天亲子共读绘本 20 分钟，读完请他复述。

4. 生活习惯与自理
• 自己穿衣、吃饭、收玩具，慢一点也让他做完。
• 给他一件固定的小家务，比如摆碗筷。

5. 社交规则与同理心
• 练习轮流、分享，也练习说“这是我的，请先问我”。
• 发生冲突时，问问他：“他现在是什么心情？”

二、三个常见的坑

⚠️ 过早刷题、抢跑小学内容，先消耗掉的是兴趣。
⚠️ 总拿他和别的孩子比较，他会觉得自己不够好。
⚠️ 父母和祖辈各有一套规则，孩子只会学会钻空子。

💡 平静、温暖、有边界的陪伴，比报多少个班都管用。`,
  },
  theme(
    ['不听话', '叛逆', '发脾气', '爱哭', '打人', '摔东西', '脾气暴躁', '任性', '管不住'],
    `🌋【孩子发脾气时，按这三步来】

发脾气多半不是故意作对，而是他还没有能力处理这么大的情绪。

1. 先停下来，待在他身边
• 蹲到和他视线齐平的高度，自己先慢慢呼吸。
• 不吼、不讲道理，这时他听不进去。

2. 安抚，并说出他的感受
• “你还想玩，却要回家了，所以很难过。”
• 愿意抱就抱一抱，不愿意就安静地陪着。

3. 讲清界限，给有限的选择
• “可以生气，不可以打人。”
• “你想自己走，还是我牵着你走？”

💡 规则要坚定，语气要温和。`,
  ),
  theme(
    ['玩手机', '看电视', '平板', '玩游戏', '沉迷手机', '刷短视频', '电子产品'],
    `📱【孩子离不开屏幕，怎么定规矩】

光靠没收和吼，只会换来偷偷玩。管用的是事先约定，再给他更有意思的事。

1. 先约定，再开机
• 学龄前每次最多 20 分钟，一天合计不超过 1 小时，用看得见的计时器。
• 结束前 5 分钟和 1 分钟各温和地提醒一次，到点就停。

2. 划出没有屏幕的地方，大人先做到
• 餐桌和卧室里谁都不用手机。
• 陪孩子时，把自己的手机也放远一点。

3. 用真实的活动来替换
• 每天安排户外跑跳、积木、画画或一起做饭。
• 他说无聊时先别急着递手机，无聊常常是创造的开始。`,
  ),
  theme(
    ['幼小衔接', '上小学', '一年级', '拼音', '数学启蒙', '做作业拖拉'],
    `🎒【上小学前，比认字算数更要紧的四种能力】

拼音和算术晚几个月学都来得及，下面四样却会影响整个低年级。

1. 专注与时间感
• 能坐下来专心做一件事 20 到 30 分钟。
• 用计时器体会“一节课”和“课间”有多长。

2. 自理与求助
• 自己整理书包、喝水、上厕所、增减衣服。
• 敢对老师说：“老师，我不明白，请帮帮我。”

3. 听指令与表达
• 能一次听懂并完成两到三步的要求。
• 每天请他讲讲今天发生的事，先后说清楚就好。

4. 对上学的期待
• 带他看看校园，讲讲你小时候上学的趣事。
• 不要用“等上了学看老师怎么收拾你”来吓他。`,
  ),
];

/**
 * Sleep comes before stress, so 压力大，睡不着 gets the answer about sleep although 压力大 is a keyword of
 * the second entry.
 */
const SLEEP_AND_STRESS_ANSWERS: readonly Theme[] = [
  theme(
    ['失眠', '睡不着', '入睡困难', '半夜惊醒', '多梦', '睡眠质量差', '早醒'],
    `🌙【睡不着时，今晚就能用的四个方法】

越用力想睡，身体越清醒。先把“必须睡着”放下。

1. 刺激控制：躺下 20 分钟还醒着就起来，在暗光下做点无聊的事，困了再回去。床只用来睡觉。

2. 体温下降法：睡前 90 分钟洗个热水澡或泡脚。之后核心体温会下降约 1 °C，身体把它当作入睡的信号。

3. 4-7-8 呼吸：吸气 4 秒，屏息 7 秒，呼气 8 秒，做四轮。

4. 接纳休息：闭着眼安静躺着也是休息。告诉自己，睡不着也没关系。

如果每周有三晚以上这样，并且持续了三个月，请去看睡眠门诊。`,
  ),
  theme(
    ['焦虑', '内耗', '压力大', '心慌', '恐慌', '坐立难安', '想太多', '瞻前顾后'],
    `🌊【焦虑和内耗时，先把自己带回当下】

焦虑是大脑在为还没有发生的事反复演习。它不危险，只是很累。

1. 5-4-3-2-1 着陆法：依次说出看到的 5 样东西、摸到的 4 样、听到的 3 种声音、闻到的 2 种气味、尝到的 1 种味道。

2. 一张纸分两栏：左边写我能控制的，右边写我控制不了的。只为左边的第一条做一件小事，右边的先放下。

3. 固定的担忧时间：每天下午 5:00 到 5:15 专门用来担心。其他时候冒出来的念头先记下，告诉它“五点再说”。

如果已经影响吃饭、睡觉和工作，请找医生或心理咨询师聊聊，这和感冒就医一样平常。`,
  ),
  theme(
    ['拖延症', '专注力', '走神', '静不下心', '做不下去', '效率低', '注意力不集中'],
    `🎯【拖延和走神，从这三招开始】

拖延往往不是懒，而是任务看上去太大、太模糊。

1. 两分钟启动：只答应自己做两分钟，比如打开文档写下标题。开始之后，继续就容易多了。

2. 清空干扰：桌上只留这一件事要用的东西，手机静音，放到另一个房间。

3. 分段工作：专注 25 分钟，休息 5 分钟；做满四段，给自己一个真正的奖励。`,
  ),
];

/**
 * The keywords are mostly whole phrases, so that a mere mention of 领导 finds nothing. 同事甩锅，被领导骂了
 * matches the first two entries and gets the answer about talking to a superior.
 */
const WORKPLACE_ANSWERS: readonly Theme[] = [
  theme(
    ['向上管理', '领导沟通', '向领导汇报', '汇报工作', '领导批评', '被领导骂', '讨好领导'],
    `👔【和领导沟通的三条规则】

向上管理不是讨好，而是让对方用最少的时间做出决定。

1. 结论先行，给选择题：带上两个方案和你的建议。
“这件事有两种做法：A 快三天，B 省两成预算。我建议选 A，您看可以吗？”

2. 主动报进度：任务做到 20%、50%、80% 时各说一句，不等人问。坏消息要早说。

3. 挨批评时，把事实和情绪分开：认下事实，给出补救办法和期限。
“数据确实核错了，我今天 18:00 前改好重发。”`,
  ),
  theme(
    ['甩锅', '同事甩锅', '被同事坑', '职场排挤', '职场冲突', '跨部门撕逼', '争功'],
    `🛡️【遇到甩锅和争功，守住这三条】

不必吵赢，让事实自己说话。

1. 口头约定，书面确认：谈完发一条消息：“和您确认一下：A 由我周三交，B 由您负责。”并把记录存好。

2. 当众被甩锅时平静回应：“当时的分工在这封邮件里，我们先看怎么解决，再对一遍过程。”

3. 分外的忙，先讲代价：“可以帮，但手上的报告要晚一天，需要您和我的主管确认一下。”`,
  ),
  theme(
    ['谈薪', '要加薪', '怎么提加薪', '跳槽面试', '薪资谈判', '被压价'],
    `💼【谈薪水，准备好这两步】

加薪谈的不是你需要多少钱，而是你带来了多少价值。

1. 先做一本价值账：写下三个带数字的案例，例如“把处理时间从 3 天减到 1 天”。同时查清同岗位的市场价。

2. 挑对时机，清楚地提出来：在项目刚交付、预算还没定的时候。
“这半年我负责的三个项目都按期上线了。结合职责的变化，我希望月薪调整到 X 元，想听听您的意见。”`,
  ),
];

/**
 * 有房贷还能买基金吗 matches both 买基金 and 房贷, and the entry on investing answers because it is first. The
 * figures are fixed text: nothing is calculated from the question.
 */
const MONEY_ANSWERS: readonly Theme[] = [
  theme(
    ['怎么理财', '资产配置', '买基金', '买股票', '钱怎么放', '普通人理财', '抗通胀'],
    `💰【普通家庭的四个钱罐】

先分清每笔钱的用途，再谈收益。

1. 要花的钱：留出 3 到 6 个月的家庭开支，随时取得出来。

2. 保命的钱：用保险挡住大额的医疗支出，先保障家里的经济支柱。

3. 稳健的钱：占总资产的 40% 到 50%，放在波动小的品种里。

4. 冒险的钱：最多占流动资产的 10% 到 20%，亏光也不影响生活，绝不借钱来投。

⚠️ 凡是承诺保本、年收益又超过 8% 的产品，都是骗局。`,
  ),
  theme(
    ['买房还是租房', '要不要买房', '现在能买房吗', '房贷'],
    `🏠【买房还是租房，先算三笔账】

别先问会不会涨，先问自己扛不扛得住。

1. 现金流的账：月供不超过家庭月净收入的 35%，另外手里至少留够 18 个月的月供。

2. 租售比的账：一年的租金如果不到房价的 2%，单从钱上看，租房更划算。

3. 真实需求的账：为了上学、结婚，或者会在这里住 10 年以上，买房才更有理由。`,
  ),
  theme(
    ['创业', '搞副业', '做什么副业', '开店', '做生意'],
    `🚀【想做副业或创业，记住三条】

先活下来，再谈做大。

1. 没有稳定的客户之前，不碰房租、装修、囤货这类重的固定成本。

2. 从自己已有的技能轻装开始，先找到第一批愿意付钱的人。

3. 保住主业，直到副业的净收入连续 6 个月稳定超过主业，再考虑辞职。`,
  ),
];

/**
 * Binds a list once and returns the function that searches it. find() stops at the first entry
 * that applies, and its undefined becomes null, so callers can tell "no prepared answer" from a
 * text.
 */
const answerFrom =
  (topic: readonly Theme[]) =>
  (question: string): string | null =>
    topic.find(({ applies }) => applies(question))?.answer ?? null;

/**
 * These constants are evaluated while the module loads, so they must stay below the lists that
 * they use. Each searches one topic only. A question can fit two topics, as 压力大，想创业 fits stress
 * and money, so the order of the calls decides which answer is given.
 */
export const answerParenting = answerFrom(PARENTING_ANSWERS);
export const answerSleepAndStress = answerFrom(SLEEP_AND_STRESS_ANSWERS);
export const answerWorkplace = answerFrom(WORKPLACE_ANSWERS);
export const answerMoney = answerFrom(MONEY_ANSWERS);

/** The answer to a question for which the assistant has no prepared answer. It explains how to think about the question. */
export function answerGeneric(question: string, locale: 'zh' | 'en' = 'zh'): string {
  // Turns each run of Chinese punctuation and white space into one space, so that the question
  // fits into a heading of one line. "怎么学画画？ 我，是新手。" becomes "怎么学画画 我 是新手". Latin punctuation such
  // as "?" stays.
  const topic = question.replace(/[，。！？、\s]+/g, ' ').trim();
  return locale === 'zh' ? genericZh(topic) : genericEn(topic);
}

/**
 * The topic appears twice and is not shortened, so a long question makes the answer longer by
 * twice its length.
 */
const genericZh = (topic: string) => `💡【关于“${topic}”，可以这样想】

没有现成的标准答案时，把问题拆开，往往比急着找答案更快。

一、先找到关键
• 困扰通常来自三处：期望太高、信息不够，或者反馈太慢。
• 对“${topic}”来说，先找出那个占了大约 80% 分量的因素，其余的可以先放一放。

二、三个提醒
1. 已经花掉的时间和钱收不回来，不要为了它们继续错下去。
2. 按自己的条件判断，不跟着别人的情绪走。
3. 留出 20% 的余地，万一出错还有退路。

三、怎么动手
• 分清哪些必须现在解决，哪些时间会解决。
• 先做出一个看得见的小结果，再决定下一步。
• 向已经做成的人和可靠的资料学习。

告诉我你的具体情况，我陪你一步一步理清楚。`;

/**
 * Has the same three parts as the Chinese text, so a change to one usually concerns both. Only the
 * frame is English: the topic keeps the language in which it was typed.
 */
const genericEn = (topic: string) => `💡 About “${topic}”: a way to think it through

Where there is no ready answer, taking the question apart is often quicker than looking for one.

1. Find what matters
• Trouble mostly comes from high expectations, missing information or slow feedback.
• For “${topic}”, look for the one factor that carries about 80% of the weight. The rest can wait.

2. Three cautions
1) Time and money already spent do not come back: they are no reason to go on.
2) Judge by your own means, not by the mood of the crowd.
3) Keep 20% of room for error, and a way back.

3. How to begin
• Separate what must be solved now from what time will solve.
• Make one small result that you can see, then decide on the next step.
• Learn from people and sources that have proved themselves.

Tell me more about your situation, and we will go through it step by step.`;
