import type { Rows } from '../../foundation/texts/rows';

/** Texts of the introduction for new users. */
export const onboardingTexts = {
  s1Title: ['端到端加密聊天', 'End-to-end encrypted chat'],
  s1Desc: [
    '消息在你的设备上加密后才发出，中继服务器只能看到密文。',
    'Messages are encrypted on your device before sending. Relays only see ciphertext.',
  ],
  s2Title: ['两台设备就够了', 'Two devices are enough'],
  s2Desc: [
    '你的一台，朋友的一台。互加好友就能聊天，不需要手机号。',
    "Yours and your friend's. Add each other and start chatting, no phone number needed.",
  ],
  s4Title: ['可以开始聊天了', 'You are ready to chat'],
  s4Desc: ['添加第一位好友，打个招呼吧。', 'Add your first friend and say hello.'],
  profileTitle: ['设置昵称和头像', 'Choose a name and photo'],
  profileDesc: [
    '好友通过昵称和头像认出你。昵称必填，头像可选。',
    'Friends recognize you by nickname and avatar. Nickname is required; photo is optional.',
  ],
  profileNickPh: ['例如：小明', 'e.g. Alex'],
  profileAvatarHint: ['点击上传头像（可选）', 'Tap to upload a photo (optional)'],
  profileNoPhoto: ['不用这张照片', 'Go on without this photo'],
  profileContinue: ['保存并继续', 'Save and continue'],
  profileSave: ['保存', 'Save'],
  profileNickDefault: ['请取一个自己的昵称，不要用系统默认的', 'Pick your own nickname — not the system default'],
  next: ['下一步', 'Next'],
  words: [
    '先抄下 12 位助记词（忘记密码时需要）',
    'Write down your 12 recovery words first, in case you forget your password',
  ],
  enter: ['进入聊天', 'Enter chat'],
  restoreCta: ['已有账号？导入私钥 / 扫码', 'Already have an account? Import Private Key / Scan QR'],
  restoreTitle: ['私钥迁移与恢复', 'Private Key Transfer & Restore'],
  back: ['返回', 'Back'],
} satisfies Rows;
