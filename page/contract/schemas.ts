// Every channel with its shapes: "area:name" for a command, "area:on-name" for an event. The page takes only types from
// here; tests hold the back end's handlers and answers against it. Some commands have no caller in page/: `window.orvane`
// offers them to whoever writes scripts for a window, and they stay as they are.
import { actionsCommands, actionsEvents } from './actions';
import { adminCommands } from './admin';
import { appCommands, appEvents } from './app';
import { botsCommands, botsEvents } from './bots';
import { chatCommands, chatEvents } from './chat';
import { connectionCommands, connectionEvents } from './connection';
import { contentCommands, contentEvents } from './content';
import { editingCommands } from './editing';
import { filesCommands, filesEvents } from './files';
import { forumCommands, forumEvents } from './forum';
import { infoCommands, infoEvents } from './info';
import { mediaCommands, mediaEvents } from './media';
import { permissionsCommands, permissionsEvents } from './permissions';
import { profilesCommands } from './profiles';
import { voiceCommands, voiceEvents } from './voice';
import { windowsCommands, windowsEvents } from './windows';

export const COMMANDS = {
  ...actionsCommands,
  ...adminCommands,
  ...appCommands,
  ...botsCommands,
  ...chatCommands,
  ...connectionCommands,
  ...contentCommands,
  ...editingCommands,
  ...filesCommands,
  ...forumCommands,
  ...infoCommands,
  ...mediaCommands,
  ...permissionsCommands,
  ...profilesCommands,
  ...voiceCommands,
  ...windowsCommands,
};

export const EVENTS = {
  ...actionsEvents,
  ...appEvents,
  ...botsEvents,
  ...chatEvents,
  ...connectionEvents,
  ...contentEvents,
  ...filesEvents,
  ...forumEvents,
  ...infoEvents,
  ...mediaEvents,
  ...permissionsEvents,
  ...voiceEvents,
  ...windowsEvents,
};
