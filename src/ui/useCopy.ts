import { copyText } from '../device/copyText';
import { Haptics } from '../device/haptics';
import { useBriefly } from './useBriefly';

/** For a button that says so for a moment after it copied. When nothing can be copied, it stays as it is. */
export function useCopy(markMs: number): [isCopied: boolean, copy: (text: string) => void] {
  const [isCopied, setCopied] = useBriefly<true>(markMs);
  const copy = (text: string) =>
    copyText(text).then(
      () => {
        Haptics.light();
        setCopied(true);
      },
      () => {},
    );
  return [isCopied === true, (text) => void copy(text)];
}
