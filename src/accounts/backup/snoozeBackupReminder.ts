import { writeLocal } from '../../device/localStore';

/** Postpones the reminder to make a backup by a day. */
export const snoozeBackupReminder = (): void => void writeLocal('halvex_backup_nudge_dismissed_at', String(Date.now()));
