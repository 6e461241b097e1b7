import { orvaneSend } from '../../bridge';
import { t } from '../../i18n';
import { writeSetting } from '../../lib/settings';
import { LISTS_ASKED_KEY } from '../../services/whisper/lists';
import { HISTORY_ASKED_KEY } from '../../services/whisper/history';
import { Button, Row } from '../../ui';
import { openDialog } from '../../window/dialogs';
import { entriesOf, type Page } from './page';
import { FieldRow, Group, NumberInput, RadioRows, SwitchRow } from './rows';

const askMainWindow = (key: string, event: string) => () => {
  writeSetting(key, Date.now(), event);
  orvaneSend('app:focus-main-window');
};

const OPENERS = {
  listsButton: askMainWindow(LISTS_ASKED_KEY, 'orvane-open-whisper-lists'),
  contactsButton: () => openDialog('contacts'),
  openHistory: askMainWindow(HISTORY_ASKED_KEY, 'orvane-whisper-history-open'),
};

function WhisperPage() {
  return (
    <>
      <Group title={t('settings.whisper.incomingRights')} description={t('settings.whisper.incomingRightsDescription')}>
        <RadioRows
          setting="whisper.incomingRights"
          choices={{
            'contacts-allow': ['settings.whisper.contactsAllow'],
            'contacts-deny': ['settings.whisper.contactsDeny'],
            'deny-all': ['settings.whisper.denyAll', 'settings.whisper.denyAllHint'],
          }}
        />
      </Group>
      <Group title={t('settings.whisper.incomingSettings')}>
        <SwitchRow setting="whisper.notifySound" fallback label={t('settings.whisper.notifySound')} />
        <SwitchRow setting="whisper.autoOpenHistory" fallback label={t('settings.whisper.autoOpenHistory')} />
        <FieldRow label={t('settings.whisper.historyTtl')}>
          <NumberInput
            setting="whisper.historyTtlMinutes"
            fallback={5}
            min={1}
            max={120}
            step={1}
            label={t('settings.whisper.historyTtl')}
            unit={t('settings.whisper.minutes')}
          />
        </FieldRow>
      </Group>
      <Group title={t('settings.whisper.listsTitle')} description={t('settings.whisper.listsDescription')}>
        <Row>
          {Object.entries(OPENERS).map(([label, open]) => (
            <Button key={label} onClick={() => open()}>
              {t(`settings.whisper.${label}`)}
            </Button>
          ))}
        </Row>
      </Group>
    </>
  );
}

export const whisperPage: Page = {
  id: 'whisper',
  icon: 'M5 3.5h10a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2H9.5L6 16.5v-3H5a2 2 0 0 1-2-2v-6a2 2 0 0 1 2-2zM7 8.5h.1M10 8.5h.1M13 8.5h.1',
  entries: [
    ...entriesOf('whisper', 'incomingRights', 'contactsAllow', 'contactsDeny', ['denyAll', 'denyAllHint']),
    ...entriesOf('whisper', 'incomingSettings', 'notifySound', 'autoOpenHistory', 'historyTtl'),
    ...entriesOf('whisper', 'listsTitle', ...Object.keys(OPENERS)),
  ],
  View: WhisperPage,
};
