import type { Rows } from './rows';

/** Texts that say why the gateway that the user has entered cannot be used. */
export const gatewayNode = {
  invalidAddress: [
    '无效的网关地址，请输入完整的 https:// 域名或 IP:端口',
    'Not a gateway address. Enter a full https:// domain or IP:port',
  ],
  badAddress: ['地址格式无效', 'Not a valid address'],
  unhealthy: ['节点状态异常', 'The gateway is not working properly'],
  timeout: ['连接超时 (6s)', 'Timed out (6s)'],
  unreachable: ['网络不可达', 'Network unreachable'],
} satisfies Rows;
