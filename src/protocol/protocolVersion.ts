/**
 * What this release understands. Raise it with each release that adds a signal, a frame or a kind of group change. Apps tell it to friends
 * with their profile, and gateways to apps at login; who does not say it has version 1. A group change names the version that it needs.
 */
export const PROTOCOL_VERSION = 1;
