/** What everything here works with. Tests hand in a clock that they move. */
export type CompanionDeps = {
  now(): number;
  randomHex(byteCount?: number): string;
};

/** A device that was paired with this one. It lives as long as the dialog. */
export type PairedDevice = {
  deviceId: string;
  deviceName: string;
  publicKey: string;
  pairedAt: number;
  lastActive: number;
  isAuthorized: boolean;
  /** No other page stands behind it. */
  isDemo?: true;
};
