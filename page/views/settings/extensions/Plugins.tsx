import { useEffect, useState } from 'react';
import { orvaneFollow, orvaneInvoke } from '../../../bridge';
import { errorText } from '../../../bridge/errors';
import type { InstalledPlugin, Payload } from '../../../contract';
import { t } from '../../../i18n';
import { UNTIL_ANSWERED } from '../../../lib/endings';
import { Badge, Button, EmptyState, joined, matchesSearch, Row } from '../../../ui';
import { confirmRemoval } from '../../../ui/confirm';
import { Group } from '../rows';
import type { Shown } from './ExtensionsPage';
import { ExtensionRow, UninstallButton } from './Installed';

export const PLUGIN_ICON = 'M7.5 3v4M12.5 3v4M5 7h10v3.5a5 5 0 0 1-10 0zM10 15.5V18';

/** A plugin may take a minute to start, or never do. After this time others can be used, and it can be stopped. */
const PATIENCE_MS = 3000;

export function usePlugins(onFailure: (failure: unknown) => void): InstalledPlugin[] {
  const [plugins, setPlugins] = useState<InstalledPlugin[]>([]);
  // eslint-disable-next-line react-hooks/exhaustive-deps
  useEffect(
    () => orvaneFollow('plugins:on-changed', ['plugins:list'], (list) => setPlugins(list ?? []), onFailure),
    [],
  );
  return plugins;
}

export function Plugins({ query, operation: { busy, run, setError } }: Shown) {
  const show = (failure: unknown, text: string) => setError(errorText(failure) || t(text));
  const plugins = usePlugins((failure) => show(failure, 'extensions.pluginsLoadFailed'));
  const shown = plugins.filter(({ id, name, description }) => matchesSearch(query, name, id, description ?? ''));

  const install = (choice: Payload<'app:show-open-dialog'>) =>
    run('plugin-install', t('extensions.pluginInstallFailed'), async () => {
      const chosen = [await orvaneInvoke('app:show-open-dialog', choice)].flat()[0];
      if (chosen) await orvaneInvoke('plugins:install', chosen);
    });

  const turn = ({ id }: InstalledPlugin, on: boolean) =>
    run(id, t('extensions.pluginActionFailed'), async () => {
      const done = orvaneInvoke(on ? 'plugins:enable' : 'plugins:disable', id);
      const isSlow = new Promise((tell) => setTimeout(tell, PATIENCE_MS, 'slow'));
      if ((await Promise.race([done, isSlow])) === 'slow')
        done.catch((failure) => show(failure, 'extensions.pluginActionFailed'));
    });

  async function remove({ id, name }: InstalledPlugin) {
    if (!(await confirmRemoval(t('extensions.confirmUninstallPlugin', { name }), UNTIL_ANSWERED))) return;
    await run(id, t('extensions.uninstallFailed'), () => orvaneInvoke('plugins:uninstall', id));
  }

  const zip = t('extensions.installZip');
  return (
    <Group title={t('extensions.plugins')} description={t('extensions.pluginsHint')}>
      <Row className="is-wrapping">
        <Button disabled={busy} onClick={() => install({ title: zip, filters: [{ name: zip, extensions: ['zip'] }] })}>
          {t('extensions.installZipButton')}
        </Button>
        <Button disabled={busy} onClick={() => install({ title: t('extensions.installFolder'), directory: true })}>
          {t('extensions.installFolderButton')}
        </Button>
      </Row>
      {query.trim() && shown.length === 0 && <EmptyState>{t('extensions.emptyInstalled')}</EmptyState>}
      <ul className="extensions">
        {shown.map((plugin) => (
          <ExtensionRow
            key={plugin.id}
            icon={PLUGIN_ICON}
            name={plugin.name}
            details={joined(t('extensions.pluginLabel'), `v${plugin.version}`, plugin.description)}
            active={plugin.enabled}
            problem={plugin.running ? undefined : plugin.problem}
          >
            {plugin.enabled && !plugin.running && (
              <>
                <Badge kind="error">{t('extensions.notRunning')}</Badge>
                <Button variant="quiet" disabled={busy} onClick={() => void turn(plugin, true)}>
                  {t('updater.retry')}
                </Button>
              </>
            )}
            <UninstallButton busy={busy} onClick={() => void remove(plugin)} />
            <Button disabled={busy} onClick={() => void turn(plugin, !plugin.enabled)}>
              {t(plugin.enabled ? 'common.deactivate' : 'extensions.activate')}
            </Button>
          </ExtensionRow>
        ))}
      </ul>
    </Group>
  );
}
