// Node 21 and newer have a `navigator` that speaks English. Tests in Node run without a browser, and so without one.
delete globalThis.navigator;
