import type { Rows } from '../rows';

/** Measures and events that help to find a fault. */
export const diagnostics = {
  vitalsSection: ['页面性能', 'Page performance'],
  copyReport: ['复制诊断报告', 'Copy diagnostics report'],
  rating_good: ['良好', 'Good'],
  rating_needs_improvement: ['需改进', 'Needs Improvement'],
  rating_poor: ['较差', 'Poor'],
  copied: ['诊断报告已复制', 'Diagnostics report copied'],
  title: ['诊断信息', 'Diagnostics'],
  vitalsMeasuring: ['正在测量…', 'Measuring…'],
  envSection: ['运行环境', 'Environment'],
  cpuCores: ['处理器', 'Processor'],
  netType: ['网络类型', 'Network type'],
  viewport: ['屏幕尺寸', 'Screen size'],
  pwaMode: ['运行方式', 'Running as'],
  pwaStandalone: ['已安装的应用', 'Installed app'],
  pwaBrowser: ['浏览器', 'Browser'],
  eventsSection: ['最近事件', 'Recent events'],
  noLogs: ['还没有记录', 'Nothing recorded yet'],
} satisfies Rows;
