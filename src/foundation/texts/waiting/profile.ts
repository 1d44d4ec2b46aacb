import type { Rows } from '../rows';

/** Backgrounds of chats, to choose from in the Me tab. */
export const profile = {
  wallpaperDefault: ['默认', 'Default'],
  wallpaperDusk: ['暮蓝', 'Dusk'],
  wallpaperSlate: ['岩灰', 'Slate'],
  wallpaperMist: ['薄雾', 'Mist'],
  wallpaperDots: ['点纹', 'Dots'],
} satisfies Rows;
