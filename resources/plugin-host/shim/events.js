export const { EventEmitter } = window.__oyn;

export const once = (emitter, name) =>
  new Promise((resolve, reject) => {
    const failed = (error) => reject(error);
    emitter.once(name, (...args) => {
      emitter.off('error', failed);
      resolve(args);
    });
    if (name !== 'error') emitter.once('error', failed);
  });

EventEmitter.once = once;
export default EventEmitter;
