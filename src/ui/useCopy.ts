import { copyText } from '../device/copyText';
import { Haptics } from '../device/haptics';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { useBriefly } from './useBriefly';

/**
 * Every button that copies does so here. One that says so for a moment afterwards asks `isCopied`; others ask `copy`, which answers
 * whether it could. Where it could not, the user has been told.
 */
export function useCopy(markMs = 0): [isCopied: boolean, copy: (text: string) => Promise<boolean>] {
  const t = useT();
  const { toast } = useServices();
  const [isCopied, setCopied] = useBriefly<true>(markMs);
  async function copy(text: string): Promise<boolean> {
    try {
      await copyText(text);
    } catch {
      toast(t('ui.copyFail'));
      return false;
    }
    Haptics.light();
    setCopied(true);
    return true;
  }
  return [isCopied === true, copy];
}
