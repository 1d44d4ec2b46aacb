/*
 * Holds two groups of interface texts, each row a pair with the Chinese text first and the English
 * one second. The groups cover signing in, restoring, unlocking and creating an account. The
 * declaration below ties both to the shared catalog type, so a row added here becomes part of that
 * type without further work. The order within a pair matters: swapped entries would still be two
 * strings, and the type checker would have no reason to complain.
 */
import type { Rows } from '../foundation/texts/rows';

/**
 * Merges the two groups into the `FeatureTexts` interface of the catalog module. `typeof` takes
 * the keys from the objects themselves, so renaming a row here changes the type too, and code that
 * names a text has to follow. This works because the objects end in `satisfies Rows`, which checks
 * their shape but keeps their exact keys. An annotation with `Rows` would replace the specific
 * type by the general one.
 */
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    gate: typeof gateTexts;
    vault: typeof vaultTexts;
  }
}

/** Texts of the sign-in screen that are not needed once an account is open. */
export const gateTexts = {
  randomId: ['🎲 随机生成靓号', '🎲 Pick a random one'],
  nextPassword: ['下一步：设置密码与昵称', 'Next: name and password'],
  chatsStay: [
    '以下方式只带来账号和好友，聊天记录会留在旧设备上。',
    'Signing in below brings your account and friends. Your chats stay on your old device.',
  ],
  chatsInstead: [
    '要一起带走，请改为扫描旧手机上“我”→“换机与恢复”→“立即开启”显示的二维码。',
    'To take them along, scan the code at Me → Transfer & restore → Start now there instead.',
  ],
  scanCardTitle: ['扫码换机 / 相册通行证登录', 'Scan to switch phones / sign in with a saved pass'],
  scanCardHint: [
    '在旧手机上打开“我”→“换机与恢复”→“立即开启”，聊天记录会一起迁移。也可从相册导入通行证卡片',
    'Open Me → Transfer & restore → Start now on your old phone: your chats come along. Or import a pass card from your photos',
  ],
  fileCardTitle: ['用迁移文件恢复', 'Open a transfer file'],
  fileCardHint: ['在旧手机上“文件迁移”中导出的文件', 'The one that you exported on your old phone'],
  fileLoaded: ['已选择迁移文件', 'Your transfer file'],
  filePassword: ['文件密码', 'Password of the file'],
  filePasswordHint: ['导出文件时设置的密码', 'Chosen for the export'],
  passLoaded: ['✓ 已载入加密安全通行证', '✓ Encrypted pass loaded'],
  passLoadedHint: [
    '输入生成二维码时设置的配对密码，即可恢复身份与好友',
    'Enter the pairing password that you chose for it to restore your identity and friends',
  ],
  clearPass: ['清除', 'Clear'],
  idLabel: ['QuorID 账号 ', 'QuorID account '],
  idPlaceholder: ['输入您的专属 QuorID', 'Enter your QuorID'],
  pairingPassword: ['配对密码', 'Pairing password'],
  pairingPasswordHint: ['它只用来打开这个二维码', 'It only opens the code'],
  ownPasswordHint: ['你在其他设备上使用的密码', 'The one that you use on your other devices'],
  passwordPlaceholder: [
    '输入您注册时设定的密码（至少 6 位）',
    'The password you chose when you signed up (at least 6 characters)',
  ],
  openLegacy: ['忘记密码？使用 12 位助记词恢复', 'Forgot your password? Restore with your 12 words'],
  closeLegacy: ['收起助记词恢复', 'Hide the 12-word form'],
  signIn: ['立即登录并同步好友', 'Sign in and sync friends'],
  passScanned: [
    '已识别加密通行证二维码，请输入它的配对密码以恢复账号',
    'Encrypted pass recognized. Enter its pairing password to restore your account',
  ],
  quorIdGuessed: [
    '暂时无法确认是否可用。如果已被占用，联网后会告诉你',
    'This could not be checked. Once you are connected, you will hear if somebody else has it',
  ],
  changedElsewhere: ['我在其他设备上改过密码', 'I changed it on another device'],
  forgotPassword: ['忘记密码？', 'Forgot your password?'],
  phraseHint: [
    '助记词无需密码即可打开账号。下方的密码会在你的所有设备上取代原来的密码',
    'These words open the account without its password. The password that you enter below replaces it on all your devices',
  ],
  handleAwaited: ['正在等待网关回答', 'Waiting for the gateway'],
  handleAwaitedText: ['只有它知道这个账号的 QuorID，正在重试…', 'It knows the QuorID of this account. Trying again…'],
  handleTyped: ['手动输入', 'Type it'],
} satisfies Rows;

/**
 * Texts for unlocking, restoring and creating an account. The endings `Unlock`, `Restore` and
 * `Create` of the title and subtitle rows tell these three cases apart. Some facts are written out
 * in the words and do not follow the code: the minimum of 6 characters is in `restoreNewPwdHint`
 * and also in `passwordPlaceholder` of the group above, and the 12 words are named in both groups.
 * Whoever changes such a rule has to change each of these rows, in both languages. The rows about
 * `quorIdLetters` and `passwordHint` likewise make promises to the user that must stay true when
 * the sign-up changes.
 */
export const vaultTexts = {
  titleUnlock: ['欢迎回来，解锁 Halvex', 'Welcome Back, Unlock Halvex'],
  titleRestore: ['登录', 'Sign in'],
  titleCreate: ['创建新身份', 'Create New Identity'],
  subtitleUnlock: ['输入 6 位 PIN 或密码即可进入', 'Enter 6-digit PIN or password to proceed'],
  subtitleRestore: [
    '登录后，私聊消息和通话会送达这台设备，不再送达你的另一台设备',
    'Once you sign in here, private messages and calls come to this device instead of your other one',
  ],
  subtitleCreate: ['账号在这台设备上生成', 'Your account is made on this device'],
  quorIdLabel: ['QuorID 用户名', 'QuorID Username'],
  quorIdLetters: ['只能使用英文字母、数字和下划线', 'Only the letters a to z, digits and “_”'],
  quorIdChecking: ['正在检查是否可用…', 'Checking availability…'],
  quorIdAvailable: ['这个 QuorID 可以使用', 'This QuorID is available'],
  quorIdHint: ['全球唯一、不受审查的用户名', 'Globally unique censorship-resistant username'],
  scanMigrateBtn: ['扫码换机', 'Scan Device Migration QR'],
  haveAccountToLogin: ['已有账号？去登录', 'Already have an account? Sign in'],
  restoreInputLabel: ['输入 12 位助记词或私钥', 'Enter 12-word mnemonic or private key'],
  pasteSuccess: ['粘贴成功', 'Pasted successfully'],
  smartPaste: ['智能粘贴', 'Smart Paste'],
  restoreInputPh: ['输入 12 个助记词，用空格隔开…', 'Enter 12 mnemonic words separated by space…'],
  restoreAccountResolved: ['已识别身份', 'Identity resolved'],
  restoreResolvingId: ['正在查找 QuorID…', 'Resolving QuorID…'],
  restoreResolvingSub: ['正在推导身份，查找已注册的账号', 'Deriving identity to find registered account'],
  restoreChangeId: ['更换 ID', 'Change ID'],
  restoreNewPwdHint: ['所有设备通用的密码（至少 6 位）', 'Password for all your devices (at least 6 characters)'],
  confirmPasswordLabel: ['确认密码', 'Confirm Password'],
  confirmPasswordPlaceholder: ['再次输入相同的密码', 'Re-enter same password'],
  unlockDecrypting: ['正在验证密码…', 'Verifying password…'],
  restoreSubmitBtn: ['确认并进入', 'Confirm & Enter'],
  createNewAccount: ['创建新账号', 'Create New Account'],
  stepVerify: ['可以使用', 'Available'],
  nicknameLabel: ['显示昵称', 'Display Nickname'],
  nicknamePlaceholder: ['取一个昵称', 'Choose a display nickname'],
  nicknameHint: ['以后随时可以在个人设置里修改', 'Can be changed anytime in profile settings'],
  passwordHint: [
    '密码不会离开本设备。换手机时，用它和用户名就能找回账号。',
    'It never leaves this device. With it and your username you come back on a new phone.',
  ],
  completeRegister: ['完成注册', 'Complete Registration'],
  back: ['返回', 'Back'],
  unlockLoginBtn: ['解锁 Halvex', 'Unlock Halvex'],
  scanSuccessToast: ['扫码成功，正在同步数据…', 'Scan successful, syncing data…'],
  pasteFailed: ['剪贴板内容无效', 'Invalid clipboard contents'],
  pasteRefused: ['无法读取剪贴板，请粘贴到输入框', 'The clipboard cannot be read. Paste into the field instead'],
} satisfies Rows;
