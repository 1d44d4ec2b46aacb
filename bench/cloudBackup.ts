/** Creates and restores backups at the gateway, by clicking in the app as a user does. Shared by several benchmarks. */
import type { Locator, Page } from 'playwright';

const TEST_BACKUP_PASSWORD = 'long enough';
const CLOUD_BACKUP_OR_RESTORE_TIMEOUT_MS = 300_000;

/** Opens the sheet for cloud backups. The backup section of the settings has to be open. */
export async function openCloud(page: Page): Promise<Locator> {
  await page.getByRole('button', { name: /^End-to-End Encrypted Cloud Backup/ }).click();
  return page.getByRole('dialog');
}

export async function backUp(sheet: Locator): Promise<void> {
  await sheet.getByLabel('Enter encryption password').fill(TEST_BACKUP_PASSWORD);
  await sheet.getByLabel('Confirm encryption password').fill(TEST_BACKUP_PASSWORD);
  await sheet.getByRole('button', { name: 'Create Encrypted Backup' }).click();
  await sheet.getByText('Encrypted cloud backup completed').waitFor({ timeout: CLOUD_BACKUP_OR_RESTORE_TIMEOUT_MS });
}

export async function restoreBackup(sheet: Locator): Promise<void> {
  await sheet.getByRole('radio', { name: /Restore/ }).click();
  await sheet.getByLabel('Enter decryption password').fill(TEST_BACKUP_PASSWORD);
  await sheet.getByRole('button', { name: 'Decrypt & Restore' }).click();
  await sheet.getByText('Chat history restored successfully').waitFor({ timeout: CLOUD_BACKUP_OR_RESTORE_TIMEOUT_MS });
}
