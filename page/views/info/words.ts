import { t } from '../../i18n';

const UNKNOWN = 'Unbekannt';

/** What the back end writes in German, whatever the language: so a change of the language reaches it at once. */
const KEYS = new Map([
  [UNKNOWN, 'common.unknown'],
  ['Standard', 'common.standard'],
  ['Permanent', 'channelEdit.type.permanent'],
  ['Semi-Permanent', 'channelEdit.type.semi-permanent'],
  ['Temporär', 'channelEdit.type.temporary'],
  ['Passwort', 'channelEdit.field.password'],
  ['Verschlüsselt', 'infoPanel.encrypted'],
  ['Unverschlüsselt', 'infoPanel.unencrypted'],
]);

export function translatedWord(word: string): string {
  const key = KEYS.get(word);
  return key ? t(key) : word;
}

/** For a name that people gave: translates nothing but the word that stands for a missing one. */
export const orUnknown = (name: string) => (name === UNKNOWN ? t('common.unknown') : name);

/** "Opus Voice (Qualität 6)" */
export function translatedCodec(text: string): string {
  const found = /^(.*) \(Qualität (\d+)\)$/.exec(text);
  return found ? t('infoPanel.codecQuality', { codec: found[1], quality: found[2] }) : text;
}
