import { writeLocal } from '../../device/localStore';

/** There is one: nobody needs to be reminded today. */
export const noteBackup = (): void => void writeLocal('halvex_backup_nudge_dismissed_at', String(Date.now()));
