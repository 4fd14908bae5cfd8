/*
 * Defines the functions through which the stages create their modules, and passes each call on to
 * the matching entry of g_factories. An entry that isn't set gives a null module, as calling an
 * empty std::function would throw. Arguments that the entries don't take are dropped.
 */
#include "tests/manage_module/FakeModules.h"

// Lives as long as the program, so what one test sets stays for the next until it is replaced.
FakeFactories g_factories;

std::shared_ptr<ISource> CreateFileSource(ISourceStage* stage, uint32_t, int) {
  return g_factories.file_source ? g_factories.file_source(stage) : nullptr;
}

std::shared_ptr<ISource> CreateStreamSource(ISourceStage* stage, uint32_t, int) {
  return g_factories.stream_source ? g_factories.stream_source(stage) : nullptr;
}

std::shared_ptr<ISplitter> CreateSplitter(ISplitterStage* stage, uint32_t system_format, uint32_t, int) {
  return g_factories.splitter ? g_factories.splitter(stage, system_format) : nullptr;
}

std::shared_ptr<IDecoder> CreateDecoder(IDecoderStage* stage, uint32_t codec, uint32_t channel, int) {
  return g_factories.decoder ? g_factories.decoder(stage, codec, channel) : nullptr;
}

std::shared_ptr<IRenderer> CreateRenderer(IRendererStage* stage, uint32_t kind, uint32_t, void* window, int) {
  return g_factories.renderer ? g_factories.renderer(stage, kind, window) : nullptr;
}
