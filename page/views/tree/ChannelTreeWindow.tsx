import { orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { setChannelTreePoppedOut } from '../../services/appearance/view-preferences';
import { useStartedStore } from '../../store';
import { EmptyState, IconButton, Spinner } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { TitleBarActions } from '../frame/WindowFrame';
import { useDocumentTitle } from '../../window/use-window';
import { SmallDialogs } from '../small-dialogs/SmallDialogs';
import { Audience } from '../toolbar/Audience';
import { VoiceControl } from '../voice-control/VoiceControl';
import { ChannelTree } from './ChannelTree';

export default function ChannelTreeWindow() {
  const { t } = useI18n();
  // At the program's start the window is there before the back end knows the language.
  useDocumentTitle(t('channelTree.title'));
  if (!useStartedStore({ followsTree: true }))
    return <EmptyState icon={<Spinner />}>{t('channelTree.loading')}</EmptyState>;
  return (
    <>
      <TitleBarActions>
        <IconButton label={t('channelTree.collapseMain')} onClick={() => orvaneSend('app:hide-main-window')}>
          <SpriteIcon id="client-channel_collapse_all" />
        </IconButton>
        <IconButton label={t('channelTree.dockIn')} onClick={() => setChannelTreePoppedOut(false)}>
          <SpriteIcon id="client-channel_popin" />
        </IconButton>
      </TitleBarActions>
      <div className="toolbar">
        <Audience />
      </div>
      <ChannelTree variant="window" />
      <VoiceControl />
      <SmallDialogs />
    </>
  );
}
