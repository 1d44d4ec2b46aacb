import { testKv } from './kvSuite';
import { createMemoryKv } from './memoryKv';

testKv(createMemoryKv());
