import './start';
import './styles/tokens.css';
import './styles/base.css';
import './assets/sprite.css';
import { type ComponentType, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { I18nProvider, textsLoaded, useI18n } from './i18n';
import { startAppearance } from './services/appearance/themes';
import { followEventLog } from './store';
import { ConfirmHost } from './ui/confirm';
import { ContextMenuHost } from './views/context-menu/ContextMenu';
import { ResizeEdges } from './views/frame/WindowControls';
import { WindowFrame } from './views/frame/WindowFrame';
import { viewOf } from './views/routes';
import { NotSentYet } from './views/shared/NotSentYet';
import { ErrorBoundary } from './views/window/ErrorBoundary';
import { refuseLongPastes } from './views/window/long-pastes';
import { ServerLost } from './views/window/ServerLost';
import { TextPromptHost } from './views/window/TextPromptHost';
import { Toast } from './views/window/Toast';
import { startKeysAside } from './voice-control/keys';
import { closeWithPinnedConnection, followServers } from './window/connection';
import { followDrafts } from './window/drafts';
import { routeOf } from './window/route';
import { watchStorage } from './window/storage-trouble';
import { hasChannelTree } from './window/windows';

// Nothing may wait while the modules load: a window that was closed then would hold up all others for good.
const route = routeOf();
watchStorage();
startAppearance();
if (route) followServers();
const view = viewOf(route).catch((error) => (): never => {
  throw error; // where the page shows it
});
void Promise.all([view, textsLoaded]).then(([View]) => start(View));

function start(View: ComponentType): void {
  followDrafts();
  refuseLongPastes();
  if (route) closeWithPinnedConnection();
  else followEventLog();
  // The two others start their keys themselves.
  if (!hasChannelTree()) startKeysAside();
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <I18nProvider>
        <Page View={View} />
      </I18nProvider>
    </StrictMode>,
  );
}

/** Drawn anew, with all that it shows, when the language changes. */
function Page({ View }: { View: ComponentType }) {
  useI18n();
  const view = (
    <ErrorBoundary>
      <View />
    </ErrorBoundary>
  );
  return (
    <>
      {route ? (
        <WindowFrame>
          <ServerLost />
          <NotSentYet />
          {view}
        </WindowFrame>
      ) : (
        view
      )}
      <ResizeEdges />
      <Toast />
      <TextPromptHost />
      <ConfirmHost />
      <ContextMenuHost />
    </>
  );
}
