export { Button, IconButton } from './Button';
export { classes } from './classes';
export { Checkbox, Field, type Option, Radio, Range, Select, Slider, Switch, TextArea, TextField } from './fields';
export { indexAfterKey } from './keys';
export { Card, EmptyState, Notice, Row, Spacer, Spinner, Stack, WindowLayout } from './layout';
export { List } from './List';
export { type Tab, Tabs } from './Tabs';
export { formatBytes, initials, SIZE_RULES } from './texts';
