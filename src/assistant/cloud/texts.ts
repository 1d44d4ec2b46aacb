import type { Rows } from '../../foundation/texts/rows';

/** Texts of the sheet for the key of a cloud service, which answers the assistant's questions. */
export const assistantKeyTexts = {
  title: ['AI 助手云端密钥', 'Cloud key of the assistant'],
  subtitle: ['可选 · DeepSeek 或 Google Gemini', 'Optional · DeepSeek or Google Gemini'],
  none: [
    '没有保存密钥：助手在本机回答，没有云服务会读到你的提问。',
    'No key is stored. The assistant answers on this device, and no service reads your questions.',
  ],
  stored: [
    '已保存 {service} 密钥。你用 @ai 提出的问题会原样发送给 {service}，由它阅读并回答；聊天中的其他内容不会发送。',
    'A key of {service} is stored. {service} reads the questions that you ask with @ai, as you typed them, and nothing else of your chats.',
  ],
  willRead: [
    '保存后，{service} 会读到你用 @ai 提出的问题。',
    'Once this key is stored, {service} reads the questions that you ask with @ai.',
  ],
  kept: [
    '密钥加密保存在本机，退出登录时删除。',
    'The key is kept encrypted on this device, and deleted when you sign out.',
  ],
  key: ['API Key', 'API key'],
  test: ['测试连接', 'Test'],
  testing: ['测试中', 'Testing'],
  store: ['保存', 'Store'],
  storing: ['保存中', 'Storing'],
  remove: ['删除密钥', 'Delete key'],
  notStored: ['无法保存密钥，请重试', 'The key could not be stored. Please try again.'],
  notRemoved: ['无法删除密钥，请重试', 'The key could not be deleted. Please try again.'],

  missing: ['请输入有效的 API Key', 'Enter a valid API key'],
  deepseekWorks: ['DeepSeek 大模型连通测试成功！免翻墙、全球可用。', 'DeepSeek answers, and accepts this key.'],
  geminiWorks: ['Google Gemini 连通测试成功！顶级大模型已就绪。', 'Google Gemini answers, and accepts this key.'],
  deepseekUnreachable: ['DeepSeek 连接异常: {why}', 'Could not reach DeepSeek: {why}'],
  geminiUnreachable: ['网络连接异常: {why}', 'Could not reach Google: {why}'],
  geminiBlocked: [
    '⚠️ Google 官方限制：当前网络 IP（中国大陆/中国香港）受 Google 地域封锁。如需使用 Gemini 请开启支持地区全局代理，或使用端侧内置智库。',
    '⚠️ Google does not serve Gemini where your network is. Connect by way of a supported region, or use the answers of this device.',
  ],
  geminiTimeOut: [
    '⚠️ 连接 Google API 超时：当前网络环境无法直连 Google 服务器（受防火墙阻断），已自动启用端侧离线智库。',
    '⚠️ Google did not answer in time: a firewall may keep this network from reaching it. The assistant answers on this device instead.',
  ],
} satisfies Rows;
