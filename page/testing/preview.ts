// The page in an ordinary browser, on the made-up server (`./run page`). Other windows by their address: #settings, …
import { madeUpShell } from './backEnd';

window.yornShell = madeUpShell;

async function show(): Promise<void> {
  const { answerAsServer } = await import('./server');
  answerAsServer();
  await import('../main');
}

void show();
