import './styles/tokens.css';
import './styles/base.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { installBridge } from './bridge';
import { I18nProvider } from './i18n';
import MainWindow from './views/main/MainWindow';

installBridge();

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <I18nProvider>
      <MainWindow />
    </I18nProvider>
  </StrictMode>,
);
