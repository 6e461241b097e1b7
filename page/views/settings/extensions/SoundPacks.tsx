import { t } from '../../../i18n';
import { UNTIL_ANSWERED } from '../../../lib/endings';
import type { SoundPackInfo } from '../../../services/sounds/built-in';
import { useSoundPacks } from '../../../services/sounds/use-sound-packs';
import { deleteImportedSoundPack, importSoundPack, playSound } from '../../../store/sounds';
import { Button, EmptyState, joined, matchesSearch, Row } from '../../../ui';
import { confirmRemoval } from '../../../ui/confirm';
import { Group } from '../rows';
import { choosePack, SoundPackSelect } from '../SoundPackSelect';
import { soundsPage } from '../SoundsPage';
import type { Shown } from './ExtensionsPage';
import { ExtensionRow, UninstallButton } from './Installed';

export function SoundPacks({ query, operation: { busy, run } }: Shown) {
  const { packs, selected, active } = useSoundPacks();
  const shown = packs.filter(({ name, id }) => matchesSearch(query, name, id));

  async function remove({ id, name }: SoundPackInfo) {
    if (!(await confirmRemoval(t('extensions.confirmUninstallPack', { name }), UNTIL_ANSWERED))) return;
    await run(id, t('extensions.deleteFailed'), () => deleteImportedSoundPack(id));
  }

  return (
    <Group title={t('extensions.soundPacks')}>
      <SoundPackSelect
        label={t('extensions.activeSoundPack')}
        hint={t(active?.source === 'imported' ? 'extensions.importedHint' : 'extensions.bundledHint')}
      />
      <Row className="is-wrapping">
        <Button onClick={() => playSound('sound.test')}>{t('extensions.testSound')}</Button>
        <Button disabled={busy} onClick={() => run('import', t('extensions.importFailed'), importSoundPack)}>
          {t('extensions.importAction')}
        </Button>
      </Row>
      {query.trim() && shown.length === 0 && <EmptyState>{t('extensions.emptyInstalled')}</EmptyState>}
      <ul className="extensions">
        {shown.map((pack) => (
          <ExtensionRow
            key={pack.id}
            icon={soundsPage.icon}
            imageUrl={pack.imageUrl}
            name={pack.name}
            details={joined(
              t('extensions.soundPackLabel'),
              t(`extensions.${pack.source === 'bundled' ? 'bundled' : 'installed'}`),
              pack.source === 'imported' && pack.version && `v${pack.version}`,
            )}
            active={pack.id === selected}
          >
            {pack.source === 'imported' && <UninstallButton busy={busy} onClick={() => void remove(pack)} />}
            <Button disabled={busy || pack.id === selected} onClick={() => choosePack(pack.id)}>
              {t(pack.id === selected ? 'common.enabled' : 'extensions.activate')}
            </Button>
          </ExtensionRow>
        ))}
      </ul>
    </Group>
  );
}
