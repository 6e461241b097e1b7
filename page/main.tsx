import './start';
import './styles/tokens.css';
import './styles/base.css';
import './assets/sprite.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { I18nProvider } from './i18n';
import { routeOf } from './services/route';
import { ConfirmHost } from './ui/confirm';
import { ContextMenuHost } from './views/context-menu/ContextMenu';
import { RouteSwitch } from './views/routes';
import { ErrorBoundary } from './views/window/ErrorBoundary';

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <I18nProvider>
      <ErrorBoundary>
        <RouteSwitch route={routeOf()} />
      </ErrorBoundary>
      <ConfirmHost />
      <ContextMenuHost />
    </I18nProvider>
  </StrictMode>,
);
