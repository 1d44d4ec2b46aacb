import { copyText } from '../device/copyText';
import { Haptics } from '../device/haptics';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { useBriefly } from './useBriefly';

/**
 * For a button that copies text to the clipboard. `copy` returns whether this worked, and tells the user if it did not. Afterwards,
 * `isCopied` is true for `markMs`, so that the button can say "Copied".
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
