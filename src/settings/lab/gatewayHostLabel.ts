/** A gateway's address as people know it. */
export const gatewayHostLabel = (wsUrl: string): string => wsUrl.replace(/^wss?:\/\//, '').replace(/\/ws$/, '');
