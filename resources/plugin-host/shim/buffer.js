export const { Buffer } = window.__oyn;
export const constants = { MAX_LENGTH: 2 ** 31 - 1 };
export default { Buffer, constants };
