import type { Rows } from '../rows';

/** The Me tab: the own profile and the settings. */
export const profile = {
  chatBackup: ['聊天备份', 'Chat backup'],
  suggestBackup: ['建议备份', 'Backup recommended'],
  wallpaperDefault: ['默认', 'Default'],
  wallpaperDusk: ['暮蓝', 'Dusk'],
  wallpaperSlate: ['岩灰', 'Slate'],
  wallpaperMist: ['薄雾', 'Mist'],
  wallpaperDots: ['点纹', 'Dots'],
} satisfies Rows;
