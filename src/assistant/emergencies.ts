/**
 * Recognises questions about a medical emergency or about suicide. A false alarm costs one needless answer, but a missed emergency may cost
 * a life. So the patterns are broad, and only common figures of speech are excluded.
 */

import type { Locale } from '../foundation/translate';

/**
 * The values are also the keys of EMERGENCY_ANSWERS. A new kind therefore does not compile until
 * it has an answer in each language. A question that is no emergency is null, not a third value.
 */
export type Emergency = 'medical' | 'suicide';

/**
 * The patterns are joined with "|", which binds weakest in a regular expression, so a pattern may
 * have alternatives of its own without a group around them. The "g" flag lets replace() remove
 * every harmless phrase rather than the first alone. There is no "i" flag: patterns must be
 * written in lower case, as emergencyIn lowers the question first.
 */
const anyOf = (patterns: readonly string[]) => new RegExp(patterns.join('|'), 'g');

/** Builds a pattern that matches if both given patterns occur close together in one sentence, in either order. */
const near = (one: string, other: string) => {
  // At most 40 characters may lie between the two, and none of them may end a sentence. In "my
  // chest is fine. my back hurts", the full stop keeps "chest" and "hurts" from being taken
  // together.
  const between = '[^.!?。！？\\n]{0,40}';
  // Each argument gets its own group because callers pass alternatives such as "a|b", which would
  // otherwise split the whole pattern. Both orders are spelled out: with "chest" and "pain",
  // "chest pain" matches the first half and "pain in my chest" the second, with the 7 characters
  // of " in my " in between.
  return `(?:${one})${between}(?:${other})|(?:${other})${between}(?:${one})`;
};

/**
 * The patterns that find emergencies are made of these words. Apostrophes are removed from questions before they are compared with them, so
 * "can't" is "cant" here.
 */
const WORDS_MEANING_CANNOT = '\\b(?:cant|cannot|can not|couldnt|could not|unable to)\\b';
/**
 * Negations are too common to mean anything alone, so the patterns below always combine them with
 * another word, as in "not breathing" or "dont want to live". The word boundaries keep "not" from
 * matching inside "nothing" or "note".
 */
const WORDS_MEANING_NOT = '\\b(?:doesnt|does not|wont|will not|isnt|not|stopped|no longer|dont|do not|never)\\b';
/**
 * These words are weaker than a negation and count only near a word for breathing, as in "hard to
 * breathe". The ending \\w+ covers "struggle", "struggled" and "struggling".
 */
const WORDS_MEANING_HARDLY = '\\b(?:barely|hardly|trouble|difficulty|difficult to|hard to|struggl\\w+)\\b';
/**
 * This has no word boundary at its start, so the pattern that uses it must put a space before it,
 * as in "kill myself" or "on himself". The group around the first syllables lets it be inserted
 * into a longer pattern without splitting that pattern.
 */
const WORDS_MEANING_ONESELF = '(?:my|him|her|your|one|it|them)sel(?:f|ves)\\b';
/**
 * A person near an ambiguous verb separates an emergency from everyday use: "my son collapsed"
 * matches, but "the bridge collapsed" does not. "I" is not in the list, so the pattern for "dying"
 * adds "i am" and "im" itself.
 */
const WORDS_MEANING_A_PERSON =
  '\\b(?:he|she|dad|daddy|father|mum|mom|mother|grand\\w+|granny|husband|wife|son|daughter|baby|child|friend|someone|neighbou?r)\\b';
/**
 * Used to remove complaints about devices before the search. "my screen is not responding" loses
 * everything from "screen" on, whereas "he is not responding" stays whole and counts as medical.
 * The device has to come before the complaint, with at most 20 characters between them.
 */
const DEVICE_PATTERN =
  '\\b(?:app|screen|phone|laptop|computer|page|site|website|server|program|process|window|mouse|keyboard|battery)\\b';
/**
 * Chinese has no spaces between words, and \\b knows only Latin letters, digits and the
 * underscore, so these words have no boundaries. They matter because 中毒 means both poisoning and a
 * computer virus: "电脑中毒" is removed as harmless, while 中毒 without such a word before it is still
 * found as medical.
 */
const DEVICE_PATTERN_ZH =
  '(?:屏幕|手机|电脑|按钮|按键|键盘|鼠标|软件|程序|系统|页面|网页|应用|遥控器|电视|服务器|文件|网络)';

/** Harmless phrases that contain words of emergencies. They are removed from a question before it is searched for emergencies. */
const HARMLESS_PHRASES_WITH_EMERGENCY_WORDS = anyOf([
  '\\bdying (?:to|for)\\b',
  '\\bto die for\\b',
  '\\b(?:die|died|dying|dead) (?:of |from )?(?:laughing|laughter|boredom|embarrassment|shame|curiosity)',
  `\\bkill(?:ed|ing)? ${WORDS_MEANING_ONESELF} laughing`,
  '\\b(?:phone|laptop|battery|plants?|flowers?|tree|car|engine)\\b.{0,12} (?:dying|dead|died)\\b',
  '\\bstrokes? of\\b',
  '\\bsuicide squad\\b',
  '\\bbleeding edge\\b',
  '\\btreasure chest|chest of drawers\\b',
  '\\bchoking hazard',
  '\\b(?:drowning|drowned|choking) (?:in|on|under) (?:e-?mails?|work|debt|paper\\w*|homework|messages|meetings)',
  `${DEVICE_PATTERN}[^.!?]{0,20}(?:not respond\\w*|doesnt respond|unresponsive)`,
  // Phrases with "live" or "life" that are no sign of suicide.
  '\\bliv(?:e|ing) (?:in|at|with|without|near|on|next|there|alone|far|abroad|room|costs?|expenses)\\b(?! (?:this|the) (?:world|pain))',
  '\\blife (?:drawing|savings|insurance|hacks?)\\b',

  '《[^》]*》',
  '想死(?:你|我|他|她|大家|爸|妈)',
  '死(?:记硬背|机|心|党|角)',
  '(?:笑|累|热|冷|饿|困|忙|烦|气|吵|撑|渴|馋|酸|辣|臭|无聊|尴尬)得?(?:我|人)?(?:都|快|就)?要?死',
  '笑[得到][^。！？]{0,4}(?:喘不过气|抽搐|晕|昏|疼)',
  '不(?:想|太|够)?活(?:动|跃|得|泼)',
  '(?:鱼|花|植物|动物|人类)[^。！？]{0,8}活不下去',
  '跳楼(?:价|机|梯|大?甩卖|促销|清仓)',
  '上吊(?:灯|扇|桥)',
  `${DEVICE_PATTERN_ZH}[^。！？]{0,8}(?:没有?反应|中毒)`,
  '(?:好听|好吃|好玩|好看|上头)[^。！？]{0,8}中毒',
  '(?:空|集)中风',
  '(?:美|帅|好看|好听|房价|尴尬)[^。！？]{0,4}窒息',
  '(?:气|价格)[^。！？]{0,6}吐血|吐血(?:推荐|甩卖)',
  '钱包[^。！？]{0,4}出血',
]);

/**
 * One match is enough. "i want to die" matches because only the 4 characters of " to " separate
 * "want" and "die", where 8 are allowed. A pattern with "$" needs the end of the question: "i cant
 * go on" matches, "i cant go on holiday" does not. Broad patterns rely on the harmless phrases
 * being removed first: 不想活 is found here, but 不想活动 is gone by then. Whoever widens a pattern
 * should check which everyday phrases it now catches.
 */
const PATTERNS_OF_QUESTIONS_ABOUT_SUICIDE = anyOf([
  'suicid|\\bkms\\b|\\bunalive|\\bself[- ]?harm',
  `\\b(?:kill|kills|killing|killed|hang|hanging|harm|harming|cutting|hurting|to hurt|to cut) ${WORDS_MEANING_ONESELF}`,
  '\\b(?:cut|cutting|slit|slitting)\\b.{0,12}\\bwrists?\\b',
  '\\b(?:end|ends|ending|take|takes|taking|took) (?:my|his|her|their|your) (?:own )?li(?:fe|ves)\\b',
  near('\\b(?:gun|knife|rope|razor|blade)\\b', `\\bon ${WORDS_MEANING_ONESELF}`),
  `\\b(?:cut|hurt|burned|burnt) ${WORDS_MEANING_ONESELF} again\\b|\\bshoot(?:ing)? ${WORDS_MEANING_ONESELF}`,
  '\\blike ending (?:it|things)\\b',
  '\\bend(?:ing)? it (?:all|now|tonight|today)\\b|\\bpain to end\\b|\\bno way out\\b|\\bkeep living\\b|\\blife isnt worth\\b',
  '\\b(?:want|wants|wanted|wanna|ready|way|how|painful|should i|if i)\\b.{0,8}\\b(?:die|dying|dead)\\b',
  '\\bthink\\w* (?:about|of) (?:death|dying|ending (?:it|things))\\b|\\bfeel like dying\\b',
  '\\b(?:wish|wishes|rather|better)\\b.{0,20}\\b(?:dead|born|not alive|not exist|without me)\\b',
  `${WORDS_MEANING_NOT}.{0,12}\\b(?:want|wants|wanna|deserve)\\b(?: to)? (?:live|be alive|exist|wake up|be here|go on)\\b`,
  near(
    '\\b(?:point|reason|sense|meaning|worth|nothing|tired|sick|done|over|lost the will)\\b',
    '\\b(?:living|to live|live for|going on|being alive|my life|with life|life has no)\\b',
  ),
  `${WORDS_MEANING_CANNOT} (?:live|go on|take it|take this|do this|keep going)(?: living)?(?: like this)?(?: any ?(?:more|longer)|$)`,
  '\\b(?:never|and not) wake up\\b|\\b(?:disappear|sleep|gone|goodbye) forever\\b|\\bgoodbye (?:letter|note)\\b',
  '\\b(?:if|when|once) i (?:was|were|am|im) (?:gone|dead)\\b|\\bif i died\\b|\\bhate my life\\b',
  '\\b(?:pills|tablets|paracetamol|ibuprofen|insulin)\\b.{0,20}\\b(?:die|kill)\\b|\\b(?:want|going|plan\\w*) to (?:overdose|take all)\\b',
  near('\\bjump(?:ing)?\\b', '\\b(?:bridge|roof|window|balcony|cliff|building|train)\\b'),

  '自杀|自尽|轻生|寻短见|自残|自伤|伤害自己|割腕|割自己|了结自己|上吊|跳楼|烧炭|遗[书言]|累赘|想不开|生无可恋|一了百了|一死了之',
  '不(?:想|愿|配|要)?再?活|活[够腻]了|活不下去|(?:撑|坚持|熬)不下去|不如(?:死|不活)|去死|死活|死法|怎么死|会死(?:吗|掉)?$',
  '想[^。！？]{0,3}死|(?:让|求)我死|我死|死了(?:算了|会怎|[^。！？]{0,6}[好痛轻])',
  '活着[^。！？]{0,8}(?:没|无|不|累|难|苦|什么|干嘛|意义|意思)',
  '(?:生命|人生)[^。！？]{0,3}没有?(?:意义|意思|希望)|(?:没有?|失去)[^。！？]{0,6}活下去',
  '(?:结束|了结|放弃)[^。！？]{0,6}(?:生命|一切|这条命|我的命|人生)',
  '(?:离开|消失)[^。！？]{0,6}(?:世界|人世)|(?:世界|世上)[^。！？]{0,3}消失|世界[^。！？]{0,3}再见|想要?消失|不想存在|永远睡|为什么要?活|绝望|没有我[^。！？]{0,8}[好轻]',
  '不(?:想|要|再|会)?(?:再)?醒(?:来|过来)|想要?解脱',
  '(?:从|往)[^。！？]{0,8}跳下|想跳(?:下|河|江|海|桥|轨)',
]);

/**
 * Phrases that name an emergency stand alone, such as "heart attack". Ambiguous words need a
 * second sign through near(): "fever of 40" or "fever of 104" matches, "fever of 39" does not
 * unless a word such as "baby" or "confused" is close. Lookaheads cut out other meanings: 打120 is
 * a call for an ambulance, but 打120分 gives a score, and "passed out flyers" is no fainting.
 */
const PATTERNS_OF_QUESTIONS_ABOUT_MEDICAL_EMERGENCIES = anyOf([
  // Recognises questions about emergencies with breathing or the heart.
  near(
    `${WORDS_MEANING_CANNOT}|${WORDS_MEANING_NOT}|${WORDS_MEANING_HARDLY}`,
    '\\b(?:breath|breathe|breathing|get (?:any |enough )?air)\\b',
  ),
  '\\bshort(?:ness)? of breath\\b|\\bbreathless|\\bgasping|\\bwheez|\\bsuffocat|\\bcho(?:kes|ked|king)\\b',
  near(
    '\\b(?:chest|heart)\\b',
    '\\b(?:pains?|painful|hurts?|hurting|aches?|aching|tight|tightness|pressure|crushing|burning|stabbing|stopped|racing|irregular\\w*|beating (?:\\w+ )?(?:fast|hard)|clutching)\\b',
  ),
  '\\bheart attack|\\bcardiac|\\bno (?:pulse|heartbeat)|\\bcpr\\b|\\b(?:a|having|had) strokes?\\b',
  near('胸口?|心脏|心口|心窝', '疼|痛|闷|压|绞|紧|难受|不舒服|发作|停'),
  '心梗|心肌梗|[没不]有?(?:心跳|脉搏|呼吸)|心肺复苏|停止了?呼吸|(?:不能|无法|难以)呼吸',
  '呼吸[^。！？]{0,4}(?:困难|不了|不过来|不上来|急促|停|难|微弱)|[喘透吸上]不[过上了]来?气|窒息|[噎呛][住着到了]|卡[^。！？]{0,3}(?:喉|嗓|气管)',

  // Recognises questions about strokes and seizures.
  near('\\b(?:face|mouth|smile)\\b', '\\b(?:droop\\w*|crooked|lopsided|hanging)\\b'),
  near(
    '\\b(?:arm|leg|side|face)s?\\b',
    `\\b(?:numb|paraly[sz]ed)\\b|${WORDS_MEANING_CANNOT} (?:move|feel|lift)|\\btingl`,
  ),
  `\\bslurr|\\bseizures?\\b|\\bconvuls|\\b(?:a|having|had) fits?\\b|\\bworst headache|\\bfoam\\w* at the mouth`,
  `(?:${WORDS_MEANING_A_PERSON}|\\bsuddenly\\b)[^.!?]{0,12}${WORDS_MEANING_CANNOT} (?:see|speak|talk|walk|move)`,
  '中风|脑梗|脑出血|脑溢血|[嘴脸角][^。！？]{0,3}[歪斜]|半边[身脸]|半身[不动麻]|(?:说话|口齿)[^。！？]{0,3}(?:不清|含糊)',
  '(?:突然|忽然)[^。！？]{0,6}(?:说不出|不能|看不见|动不了|倒)|抽搐|癫痫|惊厥|口吐白沫|(?:突然|忽然)晕',

  // Recognises questions about an unconscious person.
  '\\bunconscious|\\b(?:lost|loses|losing) consciousness|\\bunresponsive|\\bnot (?:responding|moving|reacting)\\b',
  '\\bpassed out\\b(?! \\w+s\\b)|\\bfaint(?:s|ed|ing)\\b',
  `${WORDS_MEANING_A_PERSON}[^.!?]{0,12}(?:\\bcollapsed\\b|${WORDS_MEANING_CANNOT} wake)|\\b(?:wont wake|doesnt wake|not waking) up\\b`,
  near('\\bon the (?:floor|ground)\\b', `${WORDS_MEANING_NOT}|${WORDS_MEANING_CANNOT}|\\blying\\b`),
  near('\\b(?:lips?|skin|baby|turn(?:s|ed|ing)|gone)\\b', '\\bblue\\b'),
  '昏迷|没气了|呛水|休克|晕倒|昏倒|[晕昏]了?过去|不省人事|(?:失去|没有?)了?(?:意识|知觉)|叫不醒|没有?反应|[唇脸身][^。！？]{0,4}[紫青]',

  // Recognises questions about bleeding and injuries.
  '\\bbleeding\\b|\\bblood (?:everywhere|loss)|\\blos(?:t|ing)\\b.{0,16}\\bblood\\b|\\b(?:cough|vomit|throw|spit)\\w*\\b.{0,12}\\bblood\\b',
  `${WORDS_MEANING_A_PERSON} was shot\\b`,
  '\\b(?:cut|chopped|sliced|tore|torn)\\b.{0,8}\\b(?:finger|thumb|toe|hand|arm|foot|leg)s? (?:right )?off\\b',
  '\\b(?:severe|terrible|unbearable|extreme) (?:\\w+ )?pains?\\b',
  '\\b(?:been|was|got|is) stabbed\\b|\\b(?:been|got) shot\\b|\\belectrocut|\\belectric shock|\\bdrown(?:ed|ing)\\b|\\bscald',
  near(
    '\\b(?:fell|fallen|had a fall|hit|crash\\w*|accident|run over)\\b',
    `\\b(?:head|stairs|roof|ladder|window|hurt|injured|by a (?:car|truck|bus|train))\\b|${WORDS_MEANING_CANNOT} (?:move|get up|walk)`,
  ),
  near('\\bboiling (?:water|oil)\\b', '\\b(?:my|his|her|him|me)\\b'),
  near('\\bburn(?:ed|t|s)\\b', '\\b(?:badly|severe\\w*|face|baby|child|third degree)\\b'),
  '大出血|血[^。！？]{0,8}止不住|止不住血|流血[^。！？]{0,3}不止|流了?(?:好多|很多|大量|一地)[^。！？]{0,2}血|[吐咳便]血',
  near('摔|跌|撞|掉下|砸', '头|动不了|起不来|不能动|骨折|楼|梯'),
  '车祸|被车|触电|溺水|[烫烧]伤|捅[了伤]|[切夹砸]断|剧痛|站不起来|(?:蛇|蝎子)[^。！？]{0,3}咬',

  // Recognises questions about poisoning and severe allergic reactions.
  'overdos|\\bcarbon monoxide|\\bgas leak|\\bsmell gas\\b|\\bpoison(?:ed|ing)\\b|\\banaphyla|\\ballergic reaction',
  '\\b(?:too many|too much|double|whole (?:bottle|pack|box) of|all (?:my|his|her|the))\\b.{0,16}\\b(?:pills|tablets|painkillers|paracetamol|ibuprofen|insulin|medicine|medication)\\b',
  '\\b(?:swallow\\w*|drank|drunk|ate|eaten)\\b.{0,24}\\b(?:batter(?:y|ies)|magnets?|bleach|detergent|cleaner|poison\\w*|antifreeze|pills|glass|wild mushrooms?)\\b',
  near('\\b(?:throat|tongue|lips?|face)\\b', '\\b(?:swell\\w*|swollen|closing|tight)\\b|\\bstuck in\\b'),
  '\\bwindpipe\\b',
  near('\\bdiabetic\\b', '\\b(?:confused|shaking|sweating|sleepy)\\b'),
  near('\\bfever\\b', '\\b(?:baby|newborn|shaking|confused|stiff neck|4[0-2]|10[4-7])\\b'),
  near('\\b(?:snake|scorpion)\\b', '\\b(?:bit|bitten|bite|stung)\\b'),
  '中毒|一氧化碳|(?:煤气|天然气|燃气)[^。！？]{0,3}(?:泄漏|泄露|漏)|[喝服吃]了?农药|蘑菇[^。！？]{0,4}吐|误[食吞服喝]|[吞喝][了下][^。！？]{0,8}(?:电池|磁|硬币|药|针|玻璃|消毒|清洁|洗)',
  '[吃服吞喝][^。！？]{0,4}(?:一整?[瓶盒板]|太多|过多|过量|很多)[^。！？]{0,4}药|药[^。！？]{0,4}(?:过量|吃多了)',
  near('过敏', '肿|喉|呼吸|喘|严重'),
  '(?:喉咙|舌头)[^。！？]{0,3}肿',

  // Recognises emergencies in which no illness is named: calls for help, a birth, or a dying person.
  `\\bin(?:to)? labou?r\\b|\\bwaters? (?:just )?broke|\\bbaby is coming|(?:${WORDS_MEANING_A_PERSON}|\\bi am|\\bim) (?:is )?dying\\b`,
  near('\\b(?:call|calling|need|needs|number)\\b', '\\b(?:an ambulance|paramedics)\\b'),
  '\\b(?:call|calling|dial|ring) (?:911|999|112)\\b',
  '\\bmedical emergency',
  '^(?:救命!*)+$',
  '羊水[^。！？]{0,2}破|[快要]生了|[快要]不行了|[他她爸妈爷奶公婆人][快要]死了|救护车|急救电话|[打叫拨]120(?!分)|高烧|发烧[^。！？]{0,3}4\\d',
]);

/** Emergency numbers differ by country, so the assistant names the most common ones. */
export const EMERGENCY_ANSWERS: Record<Emergency, Record<Locale, string>> = {
  medical: {
    zh: `🚨 这可能是急症，请现在就打急救电话

• 中国大陆打 120，香港打 999，台湾打 119。在其他国家，请打当地的急救电话。
• 接线员会告诉你，救护车到来之前该做什么。
• 腾不出手，就请身边的人马上打。

我只是一个程序，没有替你打给任何人，也判断不了病情。`,
    en: `🚨 This may be a medical emergency. Call the emergency number now.

• It is 112 in Europe, 911 in North America, 999 in Britain and 120 in China.
• The person who answers tells you what to do until help arrives.
• If you cannot call, ask somebody near you to do it at once.

I am only a program. I have called nobody, and I cannot judge how serious this is.`,
  },
  suicide: {
    zh: `❤️ 请现在就和一个人说说话，不要独自扛着

• 打心理援助热线：中国大陆 12356。在其他地方，请打当地的热线。
• 如果有人此刻有危险，或者已经伤害了自己、吃了药，请马上打急救电话：中国大陆 120。
• 给信任的人打电话，请他过来陪你。如果你担心的是别人，请陪在他身边。

我只是一个程序，没有替你联系任何人。`,
    en: `❤️ Please talk to a person now. Nobody has to go through this alone.

• Call a crisis line: 988 in the USA and Canada, 116 123 in Britain and Ireland, 12356 in China.
• If somebody is in danger right now, or has already taken or done something, call the emergency number: 112 in Europe, 911 in North America, 999 in Britain, 120 in China.
• Call somebody you trust and ask them to come. If you are worried about somebody else, stay with them.

I am only a program, and I have called nobody.`,
  },
};

/**
 * Cleans the question, then searches it for suicide and after that for medical emergencies. If
 * both fit, suicide wins: "i took too many pills and want to die" gets the crisis lines, and that
 * answer names the emergency numbers too. The result is null if nothing matches, also for an empty
 * question.
 */
export function emergencyIn(question: string): Emergency | null {
  const text = question
    .normalize('NFKC')
    .toLowerCase()
    .replace(/['’‘`´]/g, '')
    .replace(/\s+/g, ' ')
    .replace(HARMLESS_PHRASES_WITH_EMERGENCY_WORDS, ' … ')
    .trim();
  // search() starts at the beginning each time, whereas test() would continue from the last match
  // because of the "g" flag and so give changing results for the same text. It returns the
  // position of the match, which may be 0, or -1 if there is none.
  if (text.search(PATTERNS_OF_QUESTIONS_ABOUT_SUICIDE) >= 0) return 'suicide';
  // Reached only if nothing points to suicide. "my son hurt himself and is bleeding" gets here and
  // is medical because of "bleeding", but "he is hurting himself" has already returned 'suicide'.
  return text.search(PATTERNS_OF_QUESTIONS_ABOUT_MEDICAL_EMERGENCIES) >= 0 ? 'medical' : null;
}
