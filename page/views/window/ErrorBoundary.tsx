import './window.css';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { closeWindow } from '../../bridge';
import { t } from '../../i18n';
import { Button } from '../../ui/Button';
import { reloadOnce, reportError } from '../../window/renderer-errors';
import { routeOf } from '../../window/route';

interface State {
  failure: Error | null;
}

export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  state: State = { failure: null };

  static getDerivedStateFromError(thrown: unknown): State {
    return { failure: thrown instanceof Error ? thrown : new Error(String(thrown)) };
  }

  componentDidCatch(_: unknown, { componentStack }: ErrorInfo) {
    const { message, stack = '' } = this.state.failure!;
    void reportError('render', message, `${stack}\n${componentStack}`);
    reloadOnce();
  }

  render() {
    if (!this.state.failure) return this.props.children;
    return (
      <div className="yorn-window-crash" role="alert">
        <h1>{t('windowError.title')}</h1>
        <p>{t('windowError.hint')}</p>
        <code>{this.state.failure.message}</code>
        <div>
          <Button variant="primary" onClick={() => location.reload()}>
            {t('windowError.reload')}
          </Button>
          {routeOf() && <Button onClick={closeWindow}>{t('common.close')}</Button>}
        </div>
      </div>
    );
  }
}
