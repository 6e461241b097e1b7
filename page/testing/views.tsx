import { fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { ClientIdentity } from '../contract';
import { I18nProvider, setLocale } from '../i18n';
import { useKnowsServer } from '../window/connection';
import { backEnd } from './backEnd';

export function showInEnglish(view: ReactNode) {
  setLocale('en');
  return render(<I18nProvider>{view}</I18nProvider>);
}

const WhenServerIsKnown = ({ children }: { children: ReactNode }) => useKnowsServer() && children;

/** As the program draws a window's view: what is written there belongs to a server from the first letter on. */
export const showWindow = (view: ReactNode) => showInEnglish(<WhenServerIsKnown>{view}</WhenServerIsKnown>);

export async function press(name: string | RegExp, role = 'button'): Promise<void> {
  fireEvent.click(await screen.findByRole(role, { name }));
}

export async function fillIn(label: string, value: string): Promise<void> {
  fireEvent.change(await screen.findByLabelText(label), { target: { value } });
}

/** The back end has identities of these names, with the ids "id-0", "id-1", …; the first is active. */
export function withIdentities(...names: string[]): ClientIdentity[] {
  const identities = names.map((name, index) => ({ id: `id-${index}`, name, securityLevel: 8, uniqueId: `u${index}` }));
  backEnd.answer('identity:list', () => identities);
  backEnd.answer('identity:get-active', () => identities[0]);
  return identities;
}
