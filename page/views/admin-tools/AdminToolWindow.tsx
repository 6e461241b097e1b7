import './admin-tools.css';
import type { ComponentType } from 'react';
import { t } from '../../i18n';
import { useWindowConnection } from '../../window/connection';
import { type DialogParams, useDialogParams } from '../../window/dialogs';
import { useWindow } from '../../window/use-window';
import { ComplaintForm } from './ComplaintForm';
import { Complaints } from './Complaints';
import { Inbox } from './Inbox';
import { MessageForm } from './MessageForm';
import { Overview } from './Overview';
import { ServerLog } from './ServerLog';
import { TemporaryPasswords } from './TemporaryPasswords';

export type Target = Omit<DialogParams<'admin-tool'>, 'mode'>;

export interface ToolProps {
  target: Target;
}

const TOOLS: Record<string, ComponentType<ToolProps>> = {
  complaints: Complaints,
  complaintForm: ComplaintForm,
  inbox: Inbox,
  offlineMessageForm: MessageForm,
  permissionOverview: Overview,
  serverLog: ServerLog,
  tempPasswords: TemporaryPasswords,
};

export default function AdminToolWindow() {
  const tool = useDialogParams('admin-tool');
  const mode = tool.mode && Object.hasOwn(TOOLS, tool.mode) ? tool.mode : 'complaints';
  const { visit } = useWindowConnection();
  useWindow(t(mode === 'offlineMessageForm' ? 'adminTools.yorn.offlineMessageForm' : `adminTools.${mode}`));
  const Tool = TOOLS[mode];
  // What was chosen or typed for one server means something else for the next.
  return <Tool key={visit} target={tool} />;
}
