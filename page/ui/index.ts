export { Button, IconButton, onFirstClick, RemoveButton } from './Button';
export { classes } from './classes';
export { CommitField } from './CommitField';
export { Checkbox, Field, type Option, Radio, Range, Select, Slider, Switch, TextArea, TextField } from './fields';
export { ApplyButton, Form, FormButtons } from './Form';
export { indexAfterKey } from './keys';
export { Card, EmptyState, Notice, Row, Spacer, Spinner, Stack, WindowLayout } from './layout';
export { List } from './List';
export { type Tab, Tabs } from './Tabs';
export {
  durationText,
  formatBytes,
  formatClock,
  formatCount,
  formatDuration,
  formatMilliseconds,
  formatNumber,
  formatPercent,
  SIZE_RULES,
  withUnit,
} from './amounts';
export { formatDate, initials, joined, lineOf, toMilliseconds } from './texts';
export { CopyButton, type Fact, Facts, ProgressBar } from './Facts';
export { LineIcon, type LineIconName } from './LineIcon';
export { ListState } from './ListState';
export { DurationField, NumberField } from './numbers';
export { Segmented } from './Segmented';
export { buttonColumn, type Column, Table, type TableProps } from './Table';
export { TableWindow } from './TableWindow';
export { type Draft, useDraft } from './use-draft';
export { useMoment } from './use-moment';
export { Badge, MasterDetail, OneLine, TwoLines } from './MasterDetail';
export { Marked, matchesSearch, SearchField } from './SearchField';
