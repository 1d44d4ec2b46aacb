/** For each phone maker, the settings that stop apps in the background and where to find them. */
import type { Row } from '../../foundation/texts/rows';
import type { Locale } from '../../foundation/translate';

export type VendorTips = { brandLabel: string; autoStartSteps: string; lockTaskTip: string };
type Maker = { words: RegExp; brand: Row; autoStart: Row; lockTask: Row };

/** The first phone maker whose pattern matches the phone is used. */
const PHONE_MAKERS: readonly Maker[] = [
  {
    words: /xiaomi|redmi|poco/,
    brand: ['小米 / 红米 (HyperOS / MIUI)', 'Xiaomi / Redmi (HyperOS / MIUI)'],
    autoStart: [
      '设置 → 应用设置 → 授权管理 → 自启动管理 → 开启 Halvex；省电策略选「无限制」',
      'Settings → Apps → Permissions → Autostart → turn on Halvex. Under Battery saver choose “No restrictions”',
    ],
    lockTask: [
      '在最近任务界面长按 Halvex 卡片 → 点击锁头图标锁定',
      'Among recent apps, hold the card of Halvex → tap the lock',
    ],
  },
  {
    words: /honor/,
    brand: ['荣耀 (MagicOS)', 'Honor (MagicOS)'],
    autoStart: [
      '设置 → 应用 → 应用启动管理 → Halvex → 关闭「自动管理」，勾选允许自启动与后台活动',
      'Settings → Apps → App launch → Halvex → turn off “Manage automatically”, allow auto-launch and background use',
    ],
    lockTask: [
      '在最近任务界面下拉 Halvex 卡片直到顶部出现锁头图标',
      'Among recent apps, pull the card of Halvex down until a lock appears at its top',
    ],
  },
  {
    words: /huawei/,
    brand: ['华为 (HarmonyOS / EMUI)', 'Huawei (HarmonyOS / EMUI)'],
    autoStart: [
      '设置 → 应用和服务 → 应用启动管理 → Halvex → 关闭「自动管理」，全选允许自启动与后台活动',
      'Settings → Apps & services → App launch → Halvex → turn off “Manage automatically” and allow all three',
    ],
    lockTask: [
      '在最近任务界面下拉 Halvex 卡片锁定，防止一键清理',
      'Among recent apps, pull the card of Halvex down to lock it, so that clearing them leaves it alone',
    ],
  },
  {
    words: /oppo|oneplus|realme/,
    brand: ['OPPO / 一加 / 真我 (ColorOS)', 'OPPO / OnePlus / realme (ColorOS)'],
    autoStart: [
      '设置 → 应用 → 应用管理 → Halvex → 耗电管理 → 开启「允许完全后台行为」与「允许自启动」',
      'Settings → Apps → App management → Halvex → Battery usage → allow background activity and auto-launch',
    ],
    lockTask: [
      '在最近任务界面点击 Halvex 卡片右上角「⋮」→ 选择「锁定」',
      'Among recent apps, tap “⋮” on the card of Halvex → choose “Lock”',
    ],
  },
  {
    words: /vivo|iqoo/,
    brand: ['vivo / iQOO (OriginOS)', 'vivo / iQOO (OriginOS)'],
    autoStart: [
      'i管家 → 应用管理 → 权限管理 → 自启动 → 开启 Halvex；电池后台耗电管理选「允许后台高耗电」',
      'iManager → App manager → Permissions → Autostart → turn on Halvex. Under Battery allow high background power use',
    ],
    lockTask: [
      '在最近任务界面点击 Halvex 卡片右上角菜单 → 选择「锁定」',
      'Among recent apps, open the menu on the card of Halvex → choose “Lock”',
    ],
  },
  {
    words: /meizu/,
    brand: ['魅族 (Flyme)', 'Meizu (Flyme)'],
    autoStart: [
      '手机管家 → 权限管理 → 后台管理 → Halvex 选「保持后台运行」',
      'Security → Permissions → Background → choose “Keep running” for Halvex',
    ],
    lockTask: ['在最近任务界面下拉 Halvex 卡片锁定', 'Among recent apps, pull the card of Halvex down to lock it'],
  },
  {
    words: /samsung/,
    brand: ['三星 (One UI)', 'Samsung (One UI)'],
    autoStart: [
      '设置 → 应用程序 → Halvex → 电池 → 选择「不受限制」',
      'Settings → Apps → Halvex → Battery → choose “Unrestricted”',
    ],
    lockTask: [
      '在最近任务界面点击顶部应用图标 → 选择「保持打开」',
      'Among recent apps, tap the icon above the card → choose “Keep open”',
    ],
  },
];

const UNKNOWN_MAKER: Omit<Maker, 'words'> = {
  brand: ['Android 设备', 'Android device'],
  autoStart: [
    '在系统「应用详情 → 电池」中选择「不受限制」，并在手机管家中允许后台自启动',
    'In the system’s app info choose “Unrestricted” under Battery, and allow auto-start if there is such a setting',
  ],
  lockTask: [
    '在系统最近任务界面锁定 Halvex，防止一键清理终止守护进程',
    'Lock Halvex among recent apps, so that clearing them does not end the service',
  ],
};

export function keepAliveVendorTips(manufacturer: string, brand: string, locale: Locale): VendorTips {
  const phone = `${manufacturer} ${brand}`.toLowerCase();
  const known = PHONE_MAKERS.find(({ words }) => words.test(phone));
  const tips = known ?? UNKNOWN_MAKER;
  const language = locale === 'zh' ? 0 : 1;
  return {
    brandLabel: (!known && (manufacturer || brand)) || tips.brand[language],
    autoStartSteps: tips.autoStart[language],
    lockTaskTip: tips.lockTask[language],
  };
}
