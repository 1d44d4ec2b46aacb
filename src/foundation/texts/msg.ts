import type { Rows } from './rows';

/** Kinds of messages in one line, and what can be done with a message. */
export const msg = {
  actions: ['消息操作', 'Message actions'],
  reply: ['回复', 'Reply'],
  forward: ['转发', 'Forward'],
  pin: ['置顶', 'Pin'],
  unpin: ['取消置顶', 'Unpin'],
  copy: ['复制', 'Copy'],
  recall: ['撤回', 'Unsend'],
  deleteLocal: ['删除（仅本设备）', 'Delete (this device)'],
  recalled: ['（已撤回）', '(Unsent)'],
  reEdit: ['重新编辑', 'Re-edit'],
  photo: ['[图片]', '[Photo]'],
  voice: ['[语音]', '[Voice]'],
  video: ['[视频]', '[Video]'],
  file: ['[文件] {name}', '[File] {name}'],
  fileGeneric: ['文件', 'File'],
  card: ['[名片] {name}（{did}）', '[Contact card] {name} ({did})'],
  location: ['[位置] {label}', '[Location] {label}'],
  edit: ['编辑', 'Edit'],
  selectMultiple: ['多选', 'Select Multiple'],
  viewEditHistory: ['查看编辑记录', 'View edit history'],
  edited: ['已编辑', 'Edited'],
  editHistoryTitle: ['编辑记录', 'Edit history'],
  editing: ['正在编辑', 'Editing'],
  cancelEdit: ['取消编辑', 'Cancel edit'],
} satisfies Rows;
