/**
 * The version of the protocol that this release understands. Raise it with each release that adds a signal, a frame or a kind of group
 * change. Apps tell it to friends with their profile, and gateways tell it to apps at login. This release does not read it there; for later
 * ones, a missing version means 1. Each group change names the version that it needs.
 */
export const PROTOCOL_VERSION = 1;
