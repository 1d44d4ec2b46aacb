import { onGatewayChosenElsewhere } from '../foundation/origin';

/** Tabs share one connection, and which of them has it may change at any moment: all begin anew at the gateway that one chose. */
export const followChosenGateway = (reload = () => location.reload()): (() => void) => onGatewayChosenElsewhere(reload);
