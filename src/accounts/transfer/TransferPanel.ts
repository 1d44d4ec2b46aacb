import { addTexts } from '../../foundation/texts/catalogs';
import { lazyScreen } from '../../ui';

/** The transfer settings, loaded on demand. The Me tab and the introduction for new users show them. */
export const TransferPanel = lazyScreen(async () => {
  const [{ AccountTransferPanel }, { accountTexts }] = await Promise.all([
    import('./AccountTransferPanel'),
    import('./texts'),
  ]);
  addTexts({ account: accountTexts });
  return AccountTransferPanel;
});
