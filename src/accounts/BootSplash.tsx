import { useT } from '../foundation/LocaleProvider';
import { Button } from '../ui';

type Props = { statusText?: string; error?: string; onRetry?(): void; onEnter?(): void; enterLabel?: string };

export function BootSplash({ statusText, error, onRetry, onEnter, enterLabel }: Props) {
  const t = useT();
  return (
    <main>
      <h1>Halvex</h1>
      {error ? <p role="alert">{error}</p> : <p>{statusText}</p>}
      {error && onRetry && <Button onClick={onRetry}>{t('splash.retry')}</Button>}
      {!error && onEnter && <Button onClick={onEnter}>{enterLabel ?? t('splash.enter')}</Button>}
    </main>
  );
}
