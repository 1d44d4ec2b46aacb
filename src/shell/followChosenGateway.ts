import { onGatewayChosenElsewhere } from '../foundation/origin';

/** Reloads the page when another tab chooses another gateway, because all tabs share one connection. */
export const followChosenGateway = (reload = () => location.reload()): (() => void) => onGatewayChosenElsewhere(reload);
