import type { Rows } from './rows';

/** Further texts of the screens that open, create and restore an account, including errors when restoring it from the gateway. */
export const gate = {
  notLoaded: ['加载失败，请检查网络后重试', 'This could not be loaded. Check your network and try again'],
  replaceTitle: ['用 @{other} 替换 @{id}？', 'Replace @{id} with @{other}?'],
  replacesAccount: [
    '@{id} 将从此设备移除。要再次登录，需要它的 QuorID 和密码，或 12 位助记词',
    '@{id} leaves this device. To come back to it, you need its QuorID and password, or its 12 words',
  ],
  replacesWords: [
    '@{id} 将从此设备移除。网关上还没有它的副本：要再次登录，需要它的 12 位助记词',
    '@{id} leaves this device. The gateway has no copy of it yet: to come back to it, you need its 12 words',
  ],
  replacesKey: [
    '@{id} 将从此设备移除。要再次登录，需要它的私钥',
    '@{id} leaves this device. To come back to it, you need its private key',
  ],
  replaceUnnamedTitle: ['用 @{other} 替换此设备上的账号？', 'Replace the account on this device with @{other}?'],
  replacesUnnamed: [
    '此设备上有另一个账号的聊天，它们将被删除。要再次登录那个账号，需要它的助记词或私钥',
    'Chats of another account lie on this device, and would be deleted. To come back to that one, you need its words or its private key',
  ],
  replaceConfirm: ['打开 @{id}', 'Open @{id}'],
  oldPeople: ['好友名单截至{date}', 'Friends as of {date}'],
  longAgo: ['很久以前', 'long ago'],
  oldPeopleText: [
    '没有更新的副本。你在那之后删除或拉黑的人，可能又出现在好友中。',
    'There was no newer copy. Whoever you removed or blocked since then may be among your friends again.',
  ],
  oldPeopleLook: ['查看通讯录', 'Look through them'],
  tooManyPeople: ['联系人太多，网关存不下', 'Your gateway has no room for so many people'],
  tooManyPeopleText: [
    '网关保留的好友和黑名单不再更新，新设备上会缺少最近的变化。请删除不再需要的联系人，或另存一份备份。',
    'Its copy of your friends and blocked people is no longer updated, so a new device would lack the latest changes. Delete people whom you no longer need, or keep a backup.',
  ],
  closedPeople: ['无法打开好友名单', 'Your list of friends does not open'],
  closedPeopleText: [
    '网关上的副本似乎已损坏，应用会继续重试。如果放弃它，这里缺少的好友需要重新添加。',
    'The copy at the gateway seems to be damaged. The app goes on trying. If you give it up, you have to add again whoever is missing here.',
  ],
  closedPeopleTry: ['继续重试', 'Keep trying'],
  closedPeopleGiveUp: ['放弃', 'Go on without'],
  newPasswordTitle: ['@{id} 的密码已更改', 'The password of @{id} has changed'],
  newPasswordText: [
    '密码在另一台设备上更改过。请输入新密码，此设备以后也使用它。',
    'It was changed on another device. Enter the new one, and this device will use it, too.',
  ],
  newPasswordTaken: ['此设备现在使用新密码', 'This device now uses the new password'],
  copyMissingTitle: ['请输入 @{id} 的密码', 'Enter the password of @{id}'],
  copyMissingText: [
    '网关上没有此账号的加密副本。输入密码后，此设备会重新发送，以后凭 QuorID 和密码即可在新设备上登录。',
    'The gateway has no encrypted copy of this account. With your password this device sends one, so that QuorID and password bring you back on a new device.',
  ],
  ownPasswordTitle: ['@{id} 的密码是什么？', 'What is the password of @{id}?'],
  ownPasswordText: [
    '请输入你在其他设备上使用的密码，此设备以后也使用它。忘记了？输入你在此设备上设置的密码，就可以在所有设备上使用它。',
    'Enter the one that you use on your other devices, and this device will use it, too. If you have forgotten it, enter the one that you chose here: you can then use that one everywhere.',
  ],
  spreadPasswordTitle: ['在所有设备上使用这个密码？', 'Use this password on all your devices?'],
  spreadPasswordText: [
    '你的其他设备可能使用另一个密码。以后只有这个密码能打开 @{id}，其他设备也会要求输入它。',
    'Your other devices may have another one. From now on only this one opens @{id}, and they will ask you for it.',
  ],
  spreadPasswordConfirm: ['在所有设备上使用', 'Use it everywhere'],
  wrongPassword: ['密码错误', 'Incorrect password'],
  noVault: ['此设备上没有保险箱', 'No vault found on this device'],
  vaultVersion: ['不支持的保险箱版本', 'Unsupported vault version'],
  passWrongPassword: ['密码错误，无法解密该安全通行证', 'Wrong password — this pass cannot be opened'],
  cloudNotFound: [
    '未找到该账号的云端加密备份，请确认 QuorID 是否正确，或使用通行证卡片/扫码恢复',
    'No encrypted cloud copy of this account was found. Check the QuorID, or restore with a pass card or by scanning',
  ],
  cloudWrongPassword: [
    '密码错误，无法解密该账号的安全保险箱',
    'Wrong password — the vault of this account cannot be opened',
  ],
  cloudTooManyTries: ['密码尝试次数过多，请稍后再试', 'Too many attempts. Please try again later'],
  cloudUnreachable: [
    '连接服务器拉取加密备份失败，请检查网络',
    'Could not fetch the encrypted copy. Check your network',
  ],
  cloudDataInvalid: ['云端备份数据无效', 'The cloud copy is not valid'],
  lacksHistory: ['聊天记录还没有全部到达', 'Your chats have not all arrived'],
  lacksHistoryText: [
    '账号和好友已在本设备上，聊天记录没有存下。请先确认有足够空间，再导入一次文件、恢复一次备份，或从旧设备再转移一次。',
    'The account and its friends are here, but the chats could not be stored. Make sure that there is room, then import the file, restore the backup or move from the old device once more.',
  ],
  lacksHistoryGet: ['换机与恢复', 'Transfer & restore'],
  handleUnknown: [
    '网关没有回答这个账号的 QuorID 是什么，请检查网络后重试',
    'The gateway does not say which QuorID this account has. Check your network and try again',
  ],
  cloudKeyInvalid: ['解密后的密钥格式校验失败', 'The decrypted key is not valid'],
} satisfies Rows;
