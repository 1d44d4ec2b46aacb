/** The clock and the random generator, so that tests can replace them. */
export type CompanionDeps = {
  now(): number;
  randomHex(byteCount?: number): string;
};

/** A device that was paired with this one. Paired devices are forgotten when the dialog closes. */
export type PairedDevice = {
  deviceId: string;
  deviceName: string;
  publicKey: string;
  pairedAt: number;
  lastActive: number;
  isAuthorized: boolean;
  /** True for an invented device. All other paired devices are pages of this browser. */
  isDemo?: true;
};
