import './profiles.css';
import { useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { useStoredText, writeSetting } from '../../lib/settings';
import { DEFAULT_IDENTITY_KEY } from '../../services/profiles/identities';
import { Button, EmptyState, List, MasterDetail, matchesSearch, Notice, SearchField, Spacer, TwoLines } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { onTold } from '../../window/tell';
import { useAction } from '../../window/use-action';
import { useSavedOnClose, useWindow } from '../../window/use-window';
import { Monogram } from '../shared/Monogram';
import { ProfileDetail, RoleBadges } from './ProfileDetail';
import { IDENTITY_CREATED, type Profile, useProfiles } from './profile-list';

const IDENTITY_FILES = { name: 'Orvane Identity', extensions: ['ini', 'txt'] };

const NO_PROFILES = { profiles: [] as Profile[], activeId: '' };

export default function ProfilesWindow() {
  useWindow(t('profiles.windowTitle'));
  const { busy, error, setError, run } = useAction();
  const savedOnClose = useSavedOnClose();
  const showFailure = (failure: unknown) => setError(errorText(failure));
  const { data, error: loadError, loading, reload } = useProfiles();
  const { profiles, activeId } = data ?? NO_PROFILES;
  const isFirstLoad = loading && !data;
  const [chosenId, setChosenId] = useState('');
  const [search, setSearch] = useState('');
  const [notice, setNotice] = useState('');
  const failure = error || loadError;

  useEffect(() => onTold(IDENTITY_CREATED, setChosenId), []);

  const withId = (id: string | null) => profiles.find((profile) => profile.id === id);
  const storedDefaultId = useStoredText(DEFAULT_IDENTITY_KEY);
  const defaultId = withId(storedDefaultId)?.id ?? activeId;
  const selected: Profile | undefined = withId(chosenId) ?? withId(defaultId) ?? profiles[0];
  const isLastIdentity = profiles.filter((profile) => profile.identity).length <= 1;
  const rolesOf = ({ id }: Profile) => ({ isDefault: id === defaultId, isActive: id === activeId });

  function choose(profile: Profile) {
    setChosenId(profile.id);
    setError('');
    setNotice('');
  }

  const act = (action: () => Promise<unknown>) => () => {
    setNotice('');
    return run(() => action().then(reload));
  };

  // Not through `run`: leaving the field by a click on a button must not disable that button under the pointer.
  const rename = (name: string) =>
    savedOnClose(orvaneInvoke('identity:rename', { id: selected.id, name }))
      .then(reload)
      .catch(showFailure);

  const importFile = act(async () => {
    const filters = [IDENTITY_FILES, { name: t('common.allFiles'), extensions: ['*'] }];
    const path = await orvaneInvoke('app:show-open-dialog', { title: t('profiles.importTitle'), filters });
    const imported = typeof path === 'string' && (await orvaneInvoke('identity:import-file', path));
    if (imported) setChosenId(imported.id);
  });

  const takeOver = act(async () => {
    const { imported, skipped } = await orvaneInvoke('identity:import-legacy');
    const count = imported.length;
    setNotice(
      count > 0 ? t('profiles.legacyImported', { count, skipped }) : t('profiles.legacyNothingNew', { skipped }),
    );
  });

  const exportFile = act(async () => {
    const path = await orvaneInvoke('app:show-save-dialog', {
      title: t('profiles.exportTitle'),
      defaultPath: `${selected.name.replaceAll('/', '_')}.ini`,
      filters: [IDENTITY_FILES],
    });
    if (!path) return;
    await orvaneInvoke('identity:export-file', { id: selected.id, path });
    setNotice(t('profiles.exported', { path }));
  });

  const remove = act(async () => {
    if (!(await confirmRemoval(t('profiles.confirmDelete', { name: selected.name }), UNTIL_ANSWERED))) return;
    await orvaneInvoke('identity:delete', selected.id);
    if (selected.id === storedDefaultId) writeSetting(DEFAULT_IDENTITY_KEY, null);
  });

  const makeDefault = act(async () => {
    if (selected.identity) await orvaneInvoke('identity:set-active', selected.id);
    writeSetting(DEFAULT_IDENTITY_KEY, selected.id);
  });

  const found = profiles.filter(({ name, identity }) =>
    matchesSearch(search, name, identity ? 'teamspeak' : 'forum', identity?.uniqueId),
  );
  const whyEmpty = profiles.length > 0 ? t('profiles.noSearchResults') : t('profiles.empty');

  return (
    <MasterDetail
      heading={t('profiles.yourProfiles')}
      count={profiles.length}
      side={
        <>
          <SearchField label={t('profiles.search')} value={search} onChange={setSearch} />
          <List
            label={t('profiles.yourProfiles')}
            items={found}
            idOf={(profile) => profile.id}
            selectedId={selected?.id ?? null}
            onSelect={choose}
            empty={isFirstLoad ? t('profiles.loading') : whyEmpty}
          >
            {(profile) => <ProfileRow profile={profile} {...rolesOf(profile)} />}
          </List>
          <div className="yorn-master-buttons">
            <Button disabled={busy} onClick={act(() => orvaneInvoke('app:open-profile-create-window'))}>
              {t('common.new')}
            </Button>
            <Button disabled={busy} onClick={importFile}>
              {t('common.import')}
            </Button>
            <Button disabled={busy} title={t('profiles.legacyImportHint')} onClick={takeOver}>
              {t('profiles.legacyImport')}
            </Button>
          </div>
        </>
      }
      notice={<Notice kind={failure ? 'error' : 'success'}>{failure || notice}</Notice>}
      footer={
        <>
          <Button
            disabled={busy || !selected?.identity || isLastIdentity}
            title={isLastIdentity ? t('profiles.minOneRequired') : undefined}
            onClick={remove}
          >
            {t('common.delete')}
          </Button>
          <Spacer />
          <Button disabled={busy || !selected?.identity} onClick={exportFile}>
            {t('common.export')}
          </Button>
          <Button variant="primary" disabled={busy || !selected || selected.id === defaultId} onClick={makeDefault}>
            {t('profiles.setAsDefault')}
          </Button>
        </>
      }
    >
      {selected ? (
        <ProfileDetail
          key={selected.id}
          profile={selected}
          {...rolesOf(selected)}
          onRename={rename}
          onFailure={showFailure}
        />
      ) : (
        <EmptyState>{t(isFirstLoad ? 'profiles.loading' : 'profiles.noSelection')}</EmptyState>
      )}
    </MasterDetail>
  );
}

function ProfileRow({ profile, ...roles }: { profile: Profile; isDefault: boolean; isActive: boolean }) {
  const level = profile.identity?.securityLevel;
  return (
    <>
      <Monogram name={profile.name} />
      <span className="profile-row-text yorn-two-lines">
        <TwoLines name={profile.name}>
          {profile.forum ? t('profiles.forumAccount') : t('profiles.teamspeakIdentity')}
          {level ? ` · ${t('profiles.levelShort', { level })}` : ''}
        </TwoLines>
        <span className="profile-badges">
          <RoleBadges {...roles} isInvalid={!profile.valid} />
        </span>
      </span>
    </>
  );
}
