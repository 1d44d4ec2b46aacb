/*
 * An error thrown while drawing first becomes state, so the next render shows the failure page in
 * place of the children, and is then logged with its component stack. Nothing sets the state back
 * to `null`, so the way out is to reload.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { browserNames, isOldBrowser } from '../foundation/browsers';
import { translate } from '../foundation/translate';
import { Button } from '../ui';
import styles from './BootErrorBoundary.module.css';

/** Catches every error while screens are drawn, and offers to reload the page. */
export class BootErrorBoundary extends Component<{ children: ReactNode }, { error: unknown }> {
  override state = { error: null as unknown };

  static getDerivedStateFromError(error: unknown) {
    // `null` in the state means that nothing has failed. A thrown `null` or `undefined` is
    // therefore stored as 'unknown'; otherwise `render` would draw the failing children again.
    return { error: error ?? 'unknown' };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[Boot] render error', error, componentStack);
  }

  override render() {
    const { error } = this.state;
    if (error === null) return this.props.children;
    return (
      <main className={styles.screen} role="alert">
        <h1>{translate('common.bootFail')}</h1>
        <p>
          {isOldBrowser()
            ? translate('common.oldBrowser', { browsers: browserNames() })
            : (error as { message?: string }).message || String(error)}
        </p>
        <Button variant="primary" onClick={() => location.reload()}>
          {translate('common.retry')}
        </Button>
      </main>
    );
  }
}
