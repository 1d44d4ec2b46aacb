import { copyText } from '../device/copyText';
import { Haptics } from '../device/haptics';
import { useBriefly } from './useBriefly';

/** Serves a button that says so for a moment after it copied. `copy` answers whether it could. */
export function useCopy(markMs: number): [isCopied: boolean, copy: (text: string) => Promise<boolean>] {
  const [isCopied, setCopied] = useBriefly<true>(markMs);
  async function copy(text: string): Promise<boolean> {
    try {
      await copyText(text);
    } catch {
      return false;
    }
    Haptics.light();
    setCopied(true);
    return true;
  }
  return [isCopied === true, copy];
}
