import { useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { readFlag, writeSetting } from '../../lib/settings';
import { storedDevice } from '../../services/audio/preferences';
import { defaultIdentityId } from '../../services/profiles/identities';
import {
  applyNicknameToIdentity,
  askNickname,
  isPlaceholderNickname,
  lastNickname,
} from '../../services/profiles/nickname';
import { useMainStore } from '../../store';
import { isAnywhere } from '../../store/access';
import { SetupWizard } from './SetupWizard';

const COMPLETED_KEY = 'orvane.settings.setup.completed';
const PROMPT_SHOWN_KEY = 'orvane.session.nicknamePromptShown';
const CHECK_AFTER_MS = 400;

type Need = 'wizard' | 'nickname' | null;

// Every start stores the devices, the first one too: only one that somebody chose tells of an earlier user.
const hasEarlierUser = () =>
  Boolean(lastNickname() || defaultIdentityId()) ||
  storedDevice('input').id !== 'default' ||
  storedDevice('output').id !== 'default';

async function whatIsNeeded(): Promise<Need> {
  const identity = await orvaneInvoke('identity:get-active');
  const hasName = !isPlaceholderNickname(identity.name);
  if (!readFlag(COMPLETED_KEY, false)) {
    if (!hasName && !hasEarlierUser()) return 'wizard';
    writeSetting(COMPLETED_KEY, 1);
  }
  if (hasName) return null;
  if (lastNickname()) return applyNicknameToIdentity(lastNickname(), identity.id).then(() => null);
  if (sessionStorage.getItem(PROMPT_SHOWN_KEY)) return null;
  sessionStorage.setItem(PROMPT_SHOWN_KEY, '1');
  return 'nickname';
}

/** In the main window: the wizard for a new user, and for others a question when their identity has no name yet. */
export function FirstStart() {
  const [need, setNeed] = useState<Need>(null);
  const isBusy = useMainStore((store) => isAnywhere(store) || store.disconnectNotice !== null);
  useEffect(() => {
    const timer = setTimeout(() => whatIsNeeded().then(setNeed, () => {}), CHECK_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);

  const asks = need === 'nickname' && !isBusy;
  useEffect(() => {
    if (!asks) return;
    const aside = new AbortController();
    const send = (nickname: string) => applyNicknameToIdentity(nickname).then(() => setNeed(null));
    void askNickname({ isRequired: true, send, signal: aside.signal });
    return () => aside.abort();
  }, [asks]);

  function finishWizard() {
    writeSetting(COMPLETED_KEY, 1);
    setNeed(null);
    sessionStorage.setItem(PROMPT_SHOWN_KEY, '1');
  }

  // Whoever came by a link has an open microphone, and must reach its button. Then they read why they are out.
  if (need === 'wizard') return <SetupWizard isAside={isBusy} onFinished={finishWizard} />;
  return null;
}
