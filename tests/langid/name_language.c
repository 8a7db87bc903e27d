/* Names the language of sounds as a program in C does it that loads the library while it runs:
 *
 *   name-language LIBRARY IMAGE RATE FILE...
 *
 * The files hold samples as 32-bit floats. Prints the likeliest language of each. */
#include <dirent.h>
#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "speech/langid/zembrin.h"

static void require(int holds, const char* what) {
  if (holds) return;
  fprintf(stderr, "%s\n", what);
  exit(1);
}

static void* read_file(const char* path, size_t* size) {
  FILE* file = fopen(path, "rb");
  require(file && fseek(file, 0, SEEK_END) == 0, path);
  *size = (size_t)ftell(file);
  rewind(file);
  void* content = malloc(*size + 1);
  require(content && fread(content, 1, *size, file) == *size, path);
  fclose(file);
  return content;
}

/* Of the library; a sanitizer has some, too. */
static int threads(void) {
  int count = 0;
  DIR* folder = opendir("/proc/self/task");
  for (struct dirent* entry; (entry = readdir(folder));) {
    char path[300], name[16] = "";
    snprintf(path, sizeof(path), "/proc/self/task/%s/comm", entry->d_name);
    FILE* file = fopen(path, "r");
    if (!file) continue;
    count += fscanf(file, "%15s", name) == 1 && strcmp(name, "zembrin") == 0;
    fclose(file);
  }
  closedir(folder);
  return count;
}

int main(int count, char** arguments) {
  require(count > 4, "name-language LIBRARY IMAGE RATE FILE...");
  void* library = dlopen(arguments[1], RTLD_NOW);
  require(library != NULL, "the library can't be loaded");
#define FIND(function) \
  __typeof__(&zembrin_##function) function = dlsym(library, "zembrin_" #function)
  FIND(load);
  FIND(num_languages);
  FIND(language);
  FIND(set_threads);
  FIND(predict_parallel);
  __typeof__(&zembrin_free) unload = dlsym(library, "zembrin_free");

  size_t size;
  void* image = read_file(arguments[2], &size);
  LidModel* model = load(image, size);
  free(image);
  require(model != NULL, "the image isn't sound");
  set_threads(model, 4);
  float* likely = malloc(num_languages(model) * sizeof(float));
  for (int i = 4; i < count; ++i) {
    float* samples = read_file(arguments[i], &size);
    const uint32_t rate = (uint32_t)atoi(arguments[3]);
    require(predict_parallel(model, samples, size / sizeof(float), rate, 0, likely) == 0,
            arguments[i]);
    uint32_t best = 0;
    for (uint32_t each = 1; each < num_languages(model); ++each) {
      if (likely[each] > likely[best]) best = each;
    }
    puts(language(model, best));
    free(samples);
  }
  free(likely);
  require(threads() == 3, "it should have three threads");

  unload(model);
  dlclose(library);
  require(dlopen(arguments[1], RTLD_NOW | RTLD_NOLOAD) == NULL, "the library stays");
  /* The system may take a moment to clear them away. */
  for (int i = 0; i < 1000 && threads() > 0; ++i) usleep(1000);
  require(threads() == 0, "its threads stay");
  return 0;
}
