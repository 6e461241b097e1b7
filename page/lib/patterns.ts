/** Names in bans are regular expressions: this one fits that name only. */
export const exactNamePattern = (name: string) => `^${name.replace(/[\\^$.|?*+()[\]{}]/g, '\\$&')}$`;
