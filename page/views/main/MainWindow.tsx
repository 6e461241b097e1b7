import { useEffect, useState } from 'react';
import { IPC_CHANNELS, orvaneInvoke } from '../../bridge';
import { startLanguage } from '../../i18n';

export default function MainWindow() {
  const [systemLocale, setSystemLocale] = useState('');
  useEffect(() => {
    void startLanguage();
    void orvaneInvoke(IPC_CHANNELS.app.getSystemLocale).then(setSystemLocale);
  }, []);
  return <main>Orvane Yorn {systemLocale}</main>;
}
