import type { Rows } from '../../foundation/texts/rows';

/** Tools for developers. */
export const labTexts = {
  row: ['🔬 极客实验室', '🔬 GeekLab'],
  title: ['🔬 极客实验室 (GeekLab)', '🔬 GeekLab'],
  subtitle: ['开发者模式已激活 · 底层拦截与调试探针', 'Developer mode is on · probes of the lower layers'],
  noticeLead: ['极客环境说明：', 'For developers:'],
  notice: [
    '此处的工具均为底层密码学与传输层探针，已在主界面中完全隐形运行。仅供高级用户调试、网络嗅探与冷备导出。',
    'These tools look into cryptography and transport, which otherwise work unseen. They are for debugging, for watching the network and for cold backups.',
  ],
  topology: ['网络拓扑雷达 & 节点探测', 'Network radar and gateways'],
  topologyText: [
    'P2P 局域网探测 · WebRTC ICE 候选池 · 中继节点池',
    'Devices nearby · direct links · the pool of gateways',
  ],
  onlyHere: ['没有其他入口的界面', 'Screens that nothing else opens'],
  vaultArchive: ['加密保险箱归档', 'Encrypted Vault Archive'],
  offHint: ['若不需要调试，可随时关闭开发者模式', 'You can turn developer mode off whenever you like'],
  off: ['关闭开发者模式', 'Turn off developer mode'],

  radarTitle: ['去中心化网络拓扑雷达', 'Network radar'],
  radarTab: ['雷达视图', 'Radar'],
  poolTab: ['网关池 ({n})', 'Gateways ({n})'],
  peersTab: ['P2P/内网 ({n})', 'P2P / LAN ({n})'],
  mainGateway: ['当前主网关: ', 'Present gateway: '],
  roaming: ['正在漫游重连', 'Looking for another one'],
  radarLabel: ['网关 {gateways} 个，附近设备 {peers} 台', 'Gateways: {gateways}. Devices nearby: {peers}'],
  otherTab: [
    '连接由另一个标签页持有，这里的节点没有测量数据。',
    'Another tab holds the connection. What it measures does not show here.',
  ],

  pool: ['网关联邦候选池与私有节点', 'Known gateways, your own among them'],
  score: ['评分: {n}', 'Score: {n}'],
  latency: ['延迟: {ms}', 'Latency: {ms}'],
  fails: ['失败: {n}次', 'Failures: {n}'],
  alive: ['可用', 'Alive'],
  dead: ['不可用', 'Dead'],
  setPrimary: ['设为主节点', 'Set as primary'],
  setPrimaryHint: [
    '“设为主节点”会清除该网关的失败记录，以便当前网关失败时应用可以选择它。',
    '“Set as primary” clears a gateway’s failures, so that the app may choose it when the present one fails.',
  ],
  own: ['接入自建私有网关 (Self-Hosted Node)', 'Add a gateway of your own'],
  probing: ['探测中', 'Testing'],
  add: ['接入', 'Add'],
  badScheme: ['URL 格式错误，需以 http:// 或 https:// 开头', 'The address must begin with http:// or https://'],
  onlyHttps: [
    '地址无效：http:// 只能用于本机，其他网关需要 https://',
    'Not a valid address: http:// is for this machine only, others need https://',
  ],
  added: ['验证成功！节点版本: {version}，已加入候选池', 'It works (version {version}) and is in the pool'],
  notAdded: ['节点正常，但候选池没有接受它', 'It works, but the pool did not take it'],
  unreachable: ['无法连接节点: {why}', 'Could not connect: {why}'],

  links: ['P2P 直连与局域网对等发现', 'Direct links and devices nearby'],
  packets: ['P2P 直连传输', 'Sent directly'],
  packetsUnit: ['{n} 包', '{n} packets'],
  saved: ['节省中央带宽', 'Traffic saved at the gateway'],
  estimated: ['根据连接数估算，没有进行任何测量。', 'Estimated from the number of links. Nothing is measured.'],
  nearby: ['局域网近场设备 ({n})', 'Devices nearby ({n})'],
  scanning: ['正在扫描同一 Wi-Fi 或热点下的对端设备...', 'Scanning for devices in the same Wi-Fi or hotspot…'],
  notScanning: ['此版本没有运行近场发现。', 'Nearby discovery is not running in this version.'],
  someNode: ['局域网节点', 'Device nearby'],
  linkReady: ['内网直连就绪', 'Direct link ready'],
} satisfies Rows;
