import type { Rows } from '../../foundation/texts/rows';

/** The shared whiteboard of a call. */
export const whiteboardTexts = {
  collabBtn: ['白板', 'Whiteboard'],
  sentToast: ['白板快照已发送到聊天', 'Whiteboard snapshot sent to chat'],
  title: ['{name} — 实时加密协同白板', '{name} — live encrypted whiteboard'],
  drawing: ['{name} 正在绘制...', '{name} is drawing…'],
  tool: ['工具', 'Tool'],
  color: ['颜色', 'Color'],
  pen: ['✏️ 画笔', '✏️ Pen'],
  rect: ['▭ 矩形', '▭ Rectangle'],
  circle: ['◯ 圆形', '◯ Circle'],
  eraser: ['🧹 橡皮', '🧹 Eraser'],
  black: ['黑色', 'Black'],
  white: ['白色', 'White'],
  blue: ['蓝色', 'Blue'],
  green: ['绿色', 'Green'],
  orange: ['橙色', 'Orange'],
  red: ['红色', 'Red'],
  purple: ['紫色', 'Purple'],
  full: ['你在画布上已经没有空间了', 'No room for more of your strokes'],
  width: ['粗细:', 'Width:'],
  clear: ['清空', 'Clear'],
  send: ['📤 发送快照至聊天', '📤 Send snapshot to chat'],
  confirmClear: [
    '确定要清空画布吗？此操作将实时同步给所有会话成员。',
    'Clear the whole board? It is cleared for everyone in the call.',
  ],
  exportFail: ['导出快照失败', 'Could not save the snapshot'],
} satisfies Rows;
