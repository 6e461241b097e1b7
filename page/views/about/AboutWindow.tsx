import './about.css';
import { useState } from 'react';
import { closeWindow, orvaneInvoke, orvaneSend } from '../../bridge';
import type { AboutInfo } from '../../contract';
import { t } from '../../i18n';
import { ADDRESSES } from '../../lib/build';
import * as ui from '../../ui';
import { openDialog } from '../../window/dialogs';
import { useLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { COMPONENTS, GROUPS, type Packages, versionOf } from './components';

const openExternal = (address: string) => orvaneSend('app:open-external', address);
const joined = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join(' · ') || '–';

function useFacts(info: AboutInfo | undefined): ui.Fact[] {
  const built = info?.buildTimestamp ? ui.formatDate(info.buildTimestamp) : undefined;
  return [
    { label: t('infoWindows.about.version'), value: info?.version.trim() || t('common.unknown') },
    {
      label: t('infoWindows.about.build'),
      value: joined(built, info?.buildIndex !== undefined && `#${info.buildIndex}`),
    },
    {
      label: t('infoWindows.about.buildType'),
      value: info?.buildType === 'debug' ? t('infoWindows.about.development') : t('infoWindows.about.releaseBuild'),
    },
    {
      label: t('infoWindows.about.channel'),
      value: info?.channel === 'release' ? t('infoWindows.about.release') : t('infoWindows.about.beta'),
    },
    { label: t('infoWindows.about.protocol'), value: info?.protocolVersion || '–' },
    { label: t('infoWindows.about.shell'), value: info?.shellVersion || '–' },
    { label: t('infoWindows.about.webview'), value: info?.webviewVersion || '–' },
    {
      label: t('infoWindows.about.system'),
      value: joined(info?.os, !info?.os?.includes(info.arch ?? '') && info?.arch),
    },
  ];
}

function Overview({ name, facts }: { name: string; facts: ui.Fact[] }) {
  const [version, ...others] = facts;
  const report = [`${name} ${version.value}`, ...others.map(({ label, value }) => `${label}: ${value}`)].join('\n');
  const links = [
    [t('infoWindows.about.website'), ADDRESSES.website],
    [t('infoWindows.about.forum'), ADDRESSES.forum],
    [t('infoWindows.about.support'), ADDRESSES.support],
  ];
  return (
    <>
      <ui.Card
        title={
          <span className="about-card-title yorn-row">
            {t('infoWindows.about.system.title')} <ui.CopyButton text={report} />
          </span>
        }
      >
        <ui.Facts facts={facts} />
      </ui.Card>
      <ui.Row className="is-wrapping">
        {links.map(([label, address]) => (
          <ui.Button key={label} onClick={() => openExternal(address)}>
            {label}
          </ui.Button>
        ))}
        <ui.Button onClick={() => openDialog('changelog')}>{t('infoWindows.changelog.title')}</ui.Button>
      </ui.Row>
      <span className="yorn-hint">{t('infoWindows.about.copyright')}</span>
    </>
  );
}

function Components({ packages }: { packages?: Packages }) {
  const [search, setSearch] = useState('');
  const found = COMPONENTS.filter(({ name, license, holder }) => ui.matchesSearch(search, name, license, holder));
  const counts = { components: COMPONENTS.length, packages: packages ? Object.keys(packages).length : '–' };
  return (
    <>
      <span className="yorn-hint">{t('infoWindows.about.componentsLead', counts)}</span>
      <ui.SearchField label={t('infoWindows.about.search')} value={search} onChange={setSearch} />
      {found.length === 0 && <ui.EmptyState>{t('infoWindows.about.noMatch')}</ui.EmptyState>}
      {GROUPS.map((group) => {
        const members = found.filter((component) => component.group === group);
        if (members.length === 0) return null;
        return (
          <details key={group} open className="yorn-card">
            <summary>
              {t(`infoWindows.about.group.${group}`)} <ui.Badge>{members.length}</ui.Badge>
            </summary>
            {members.map((component) => (
              <div key={component.name} className="about-component yorn-row">
                <ui.TwoLines name={`${component.name} ${versionOf(component, packages) ?? ''}`}>
                  © {component.holder} · {component.license}
                </ui.TwoLines>
                <ui.IconButton
                  icon="external"
                  label={t('infoWindows.about.open', { name: component.name })}
                  onClick={() => openExternal(component.url)}
                />
              </div>
            ))}
          </details>
        );
      })}
    </>
  );
}

export default function AboutWindow() {
  const { data: info } = useLoader(() => orvaneInvoke('app:get-about-info'));
  const name = info?.productName || 'Orvane Yorn';
  useWindow(t('infoWindows.about.title', { name }));
  const [tab, setTab] = useState<'overview' | 'components'>('overview');
  const facts = useFacts(info);
  return (
    <ui.WindowLayout
      header={
        <div className="about-head yorn-row is-wrapping">
          <img src="/brand/logo-128.png" alt="" width={56} height={56} draggable={false} />
          <div>
            <h2>{name}</h2>
            <span className="yorn-hint">{t('infoWindows.about.tagline')}</span>
          </div>
          <ui.Tabs
            label={name}
            value={tab}
            onChange={setTab}
            tabs={[
              { id: 'overview', label: t('infoWindows.about.overview') },
              { id: 'components', label: t('infoWindows.about.components') },
            ]}
          />
        </div>
      }
      footer={<ui.Button onClick={closeWindow}>{t('common.close')}</ui.Button>}
    >
      {tab === 'overview' ? <Overview name={name} facts={facts} /> : <Components packages={info?.packages} />}
    </ui.WindowLayout>
  );
}
