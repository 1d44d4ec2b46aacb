import { addTexts } from '../../foundation/texts/catalogs';
import { lazyScreen } from '../../ui';

/** Stands in the Me tab, and in the first steps of somebody who has an account already. */
export const TransferPanel = lazyScreen(async () => {
  const [{ AccountTransferPanel }, { accountTexts }] = await Promise.all([
    import('./AccountTransferPanel'),
    import('./texts'),
  ]);
  addTexts({ account: accountTexts });
  return AccountTransferPanel;
});
