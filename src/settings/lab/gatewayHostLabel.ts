/** The address of a gateway without protocol and path. */
export const gatewayHostLabel = (wsUrl: string): string => wsUrl.replace(/^wss?:\/\//, '').replace(/\/ws$/, '');
