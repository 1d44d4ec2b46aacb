/*
 * Pairs each key with a Chinese and an English text for the account screens, and takes the length
 * limits for the handle from `../handle`, so that the hint follows them. Two kinds of placeholder
 * meet here: `${...}` is filled in once, when the module loads, while `{n}` and `{time}` stay in
 * the string for `translate`. The password minimum of 6 is written out in the texts, so changing
 * it means editing both languages in `newPasswordPlaceholder` and `pwdTooShort`.
 */
import { MAX_HANDLE_LENGTH, MIN_HANDLE_LENGTH } from '../handle';
import type { Rows } from './rows';

/**
 * Both languages of `quorIdPlaceholder` share this string, so they cannot name different limits.
 * With limits of 4 and 20, for example, it would read "4-20".
 */
const HANDLE_LENGTH_RANGE = `${MIN_HANDLE_LENGTH}-${MAX_HANDLE_LENGTH}`;

/** Texts for opening, creating and restoring the account on this device. */
export const vault = {
  copiedMnemonic: ['助记词已复制到剪贴板', 'Mnemonic copied to clipboard'],
  copyMnemonic: ['复制全部 12 个词', 'Copy all 12 words'],
  scanInvalidPayload: ['二维码内容无效', 'Invalid QR payload'],
  quorIdPlaceholder: [`${HANDLE_LENGTH_RANGE} 位小写字母或数字`, `${HANDLE_LENGTH_RANGE} lowercase letters or numbers`],
  quorIdTaken: ['这个 QuorID 已被注册', 'This QuorID is already registered'],
  switchAccountOrRestore: ['切换账号或恢复', 'Switch account or restore'],
  passwordPlaceholder: ['输入 6 位 PIN 或密码', 'Enter 6-digit PIN or password'],
  newPasswordPlaceholder: ['至少 6 个字符', 'At least 6 characters'],
  passwordLabel: ['本地密码', 'Local Password'],
  guessedIn: [
    '用 {n} 块显卡，猜中这样的密码大约要{time}。',
    'With {n} graphics cards, such a password is guessed in about {time}.',
  ],
  guessedSoon: [
    '强度较弱，但可以使用：谁猜中它，谁就能登录你的账号。建议用五个随机的词。',
    'Weak, but allowed: whoever guesses it has your account. Take five random words.',
  ],
  guessedNever: [
    '即使用 {n} 块显卡，猜中这样的密码也要一千年以上。',
    'Even with {n} graphics cards, guessing such a password takes over 1,000 years.',
  ],
  quorIdInvalid: ['QuorID 格式不正确', 'Invalid QuorID format'],
  unlockIncorrectPwd: ['密码错误，请重试', 'Incorrect password, please try again'],
  pwdTooShort: ['密码至少需要 6 个字符', 'Password must be at least 6 characters'],
  pwdMismatch: ['两次输入的密码不一致', 'Passwords do not match'],
  restoreInvalidMnemonic: ['助记词无效，请检查拼写', 'Invalid mnemonic phrase, check spelling'],
  createFailed: ['创建身份失败，请重试', 'Failed to create identity, please retry'],
  restoreFailed: ['恢复身份失败，请检查助记词', 'Failed to restore identity, please check your mnemonic'],
  accountPassword: ['账号密码', 'Account password'],
  movingPassword: [
    '请输入要迁移过来的账号的密码，与你的其他设备相同：',
    'Password of the account that moves here, as on your other devices:',
  ],
} satisfies Rows;
