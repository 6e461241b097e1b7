import { t } from '../../i18n';

/** What the back end writes in German, whatever the language: so a change of the language reaches it at once. */
const KEYS = new Map([
  ['Unbekannt', 'common.unknown'],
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

/** "Opus Voice (Qualität 6)" */
export function translatedCodec(text: string): string {
  const found = /^(.*) \(Qualität (\d+)\)$/.exec(text);
  return found ? t('infoPanel.codecQuality', { codec: found[1], quality: found[2] }) : text;
}
